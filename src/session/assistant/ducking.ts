import { lowerBound } from '../../core/lower-bound';
import { updateClips } from '../edits/clips';
import { cropEnvelope } from '../edits/envelopes';
import { clipEnd } from '../queries';
import type { Clip, Envelope, EnvelopePoint, SessionState } from '../records';
import type { DuckingSettings } from './settings';

type Span = readonly [start: number, end: number];

/** In seconds. Shorter fades would click. */
const minFadeSeconds = 0.005;

/** The additional minimum gap between triggers for each step of the sensitivity, in seconds. */
const gapPerStep = 0.2;

type DuckingShape = Pick<DuckingSettings, 'sensitivity' | 'reduce' | 'fade'>;

export interface DuckingOptions extends DuckingShape {
  readonly clip: Pick<Clip, 'start' | 'length'>;
  /** The spans of the clips that cause ducking, in frames of the session. Not sorted. */
  readonly triggers: readonly Span[];
  readonly rate: number;
}

/**
 * Generates a volume envelope that ducks a clip below others. The level comes back up in gaps between triggers if they
 * are long enough, which depends on the sensitivity. Deterministic for the same options.
 */
export function generateDuckingEnvelope({ clip, triggers, rate, ...shape }: DuckingOptions): Envelope {
  const { reduce } = shape;
  const { fade, gap } = duckingTimes(shape, rate);
  const dips: [start: number, end: number][] = [];
  for (const [start, end] of triggers.toSorted((a, b) => a[0] - b[0])) {
    const last = dips.at(-1);
    if (last && start - last[1] <= gap) last[1] = Math.max(last[1], end);
    else dips.push([start, end]);
  }
  const points = dips.flatMap(([start, end]): EnvelopePoint[] => [
    { t: start - fade, v: 0 },
    { t: start, v: reduce },
    { t: end, v: reduce },
    { t: end + fade, v: 0 },
  ]);
  const envelope = cropEnvelope(points, 'volume', clip.start, clip.length);
  return envelope.some(({ v }) => v !== 0) ? envelope : [];
}

/** In frames. In gaps of up to `gap` frames between triggers, the clip stays ducked. */
function duckingTimes({ sensitivity, fade: ms }: DuckingShape, rate: number): { fade: number; gap: number } {
  const fade = Math.round(rate * Math.max(minFadeSeconds, ms / 1000));
  return { fade, gap: 2 * fade + Math.round(rate * gapPerStep * sensitivity) };
}

/** Regenerates the keyframes of all ducked clips, and removes them from clips whose ducking was switched off. */
export function updateDuckingKeyframes(state: SessionState): SessionState {
  return regenerateKeyframes(state, state.clips.filter(hasKeyframes));
}

/**
 * Updates the keyframes of ducked clips after an edit: of clips that were changed, and of those near a clip that was
 * moved, muted or given another type. All others keep their envelopes, including changes by hand.
 */
export function regenerateDucking(before: SessionState, state: SessionState): SessionState {
  if (before.clips === state.clips) return state;
  const ducked = state.clips.filter(hasKeyframes);
  if (ducked.length === 0) return state;
  const [removed, added] = changedClips(before.clips, state.clips);
  const findChangedTriggers = indexTriggers([
    ...changedTriggers(removed, added),
    ...changedTriggers(added, removed),
  ]);
  const keys = new Map(removed.map((clip) => [clip.id, duckingKey(clip)]));
  const outdated = new Set(added.filter((clip) => duckingKey(clip) !== keys.get(clip.id)));
  const isOutdated = (clip: Clip) =>
    outdated.has(clip) || triggersOf(clip, findChangedTriggers, state.sampleRate).length > 0;
  return regenerateKeyframes(state, ducked.filter(isOutdated));
}

/** The clips that are only in one of the lists. */
function changedClips(before: readonly Clip[], after: readonly Clip[]): [removed: Clip[], added: Clip[]] {
  // Skips the common start and end, since most edits change only a few clips.
  const shorter = Math.min(before.length, after.length);
  let first = 0;
  while (first < shorter && before[first] === after[first]) first++;
  let last = 0;
  while (last < shorter - first && before.at(-1 - last) === after.at(-1 - last)) last++;
  const [old, current] = [before, after].map((clips) => new Set(clips.slice(first, clips.length - last)));
  return [[...old].filter((clip) => !current.has(clip)), [...current].filter((clip) => !old.has(clip))];
}

function hasKeyframes({ soundAssistant }: Clip): boolean {
  const { on = false, generated = false } = soundAssistant?.ducking ?? {};
  return on || generated;
}

/** The properties of a clip that its keyframes depend on. */
function duckingKey({ start, length, soundAssistant }: Clip): string {
  return JSON.stringify([start, length, soundAssistant?.ducking]);
}

function regenerateKeyframes(state: SessionState, clips: readonly Clip[]): SessionState {
  if (clips.length === 0) return state;
  const findTriggers = indexTriggers(state.clips);
  const ids = clips.map(({ id }) => id);
  return updateClips(state, ids, (clip) => {
    const { on, generated = false, ...shape } = clip.soundAssistant!.ducking!;
    const triggers = on ? triggersOf(clip, findTriggers, state.sampleRate) : [];
    const generatedEnvelope = generateDuckingEnvelope({ ...shape, clip, triggers, rate: state.sampleRate });
    const volumeEnv = isSameEnvelope(generatedEnvelope, clip.volumeEnv) ? clip.volumeEnv : generatedEnvelope;
    if (generated === on) return { volumeEnv };
    const ducking = { ...clip.soundAssistant!.ducking!, generated: on };
    return { volumeEnv, soundAssistant: { ...clip.soundAssistant!, ducking } };
  });
}

function isSameEnvelope(a: Envelope, b: Envelope): boolean {
  return a.length === b.length && a.every(({ t, v }, i) => t === b[i].t && v === b[i].v);
}

/**
 * The clips that trigger other ducking than in the other list, since they were added, moved, muted or given another
 * type.
 */
function changedTriggers(clips: readonly Clip[], others: readonly Clip[]): Clip[] {
  const keyOf = ({ id, start, length, mute, soundAssistant }: Clip) =>
    [id, start, length, mute, soundAssistant?.type].join();
  const otherKeys = new Set(others.map(keyOf));
  return clips.filter((clip) => !otherKeys.has(keyOf(clip)));
}

/** Finds the clips in a range that can trigger ducking. */
type TriggerSearch = (from: number, to: number) => Clip[];

/** The spans of the triggers that affect the keyframes of a clip. */
function triggersOf(
  { id, start, length, soundAssistant }: Clip,
  findTriggers: TriggerSearch,
  rate: number,
): Span[] {
  const { against, ...shape } = soundAssistant!.ducking!;
  const { gap } = duckingTimes(shape, rate);
  return findTriggers(start - gap, start + length + gap)
    .filter((clip) => clip.id !== id && against.includes(clip.soundAssistant!.type))
    .map((clip) => [clip.start, clipEnd(clip)]);
}

/** An index for binary search, so that the time does not grow with the square of the number of clips. */
function indexTriggers(clips: readonly Clip[]): TriggerSearch {
  const triggers = clips.filter(({ soundAssistant, mute }) => soundAssistant && !mute);
  triggers.sort((a, b) => a.start - b.start);
  let last = Number.NEGATIVE_INFINITY;
  /** For each trigger, the latest end of it and all earlier ones. */
  const ends = triggers.map((clip) => (last = Math.max(last, clipEnd(clip))));
  return (from, to) => {
    const found: Clip[] = [];
    for (let i = lowerBound(ends, from); i < triggers.length && triggers[i].start <= to; i++) {
      if (clipEnd(triggers[i]) >= from) found.push(triggers[i]);
    }
    return found;
  };
}
