import { lowerBound } from '../../core/lower-bound';
import { updateClips } from '../edits/clips';
import { cropEnvelope } from '../edits/envelopes';
import { clipEnd } from '../queries';
import type { Clip, Envelope, EnvelopePoint, SessionState } from '../records';
import type { DuckingSettings } from './settings';

type Span = readonly [start: number, end: number];

/** In seconds. A jump would click. */
const shortestFade = 0.005;

/** In seconds, for each step of the sensitivity. */
const pausePerStep = 0.2;

type DuckingShape = Pick<DuckingSettings, 'sensitivity' | 'reduce' | 'fade'>;

export interface DuckingOptions extends DuckingShape {
  readonly clip: Pick<Clip, 'start' | 'length'>;
  /** In frames of the session, in any order. */
  readonly triggers: readonly Span[];
  readonly rate: number;
}

/**
 * The volume envelope that makes room for others. The clip is down when they begin, and comes up after them where it can
 * stay up for a while: the more sensitive, the longer that has to be. The same options always give the same points.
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
  const heard = cropEnvelope(points, 'volume', clip.start, clip.length);
  return heard.some(({ v }) => v !== 0) ? heard : [];
}

/** In frames. Between triggers with no more than a `gap` between them the clip stays down. */
function duckingTimes({ sensitivity, fade: ms }: DuckingShape, rate: number): { fade: number; gap: number } {
  const fade = Math.round(rate * Math.max(shortestFade, ms / 1000));
  return { fade, gap: 2 * fade + Math.round(rate * pausePerStep * sensitivity) };
}

/** Makes the keyframes of all ducked clips anew, and takes them from clips that duck no more. */
export function updateDuckingKeyframes(state: SessionState): SessionState {
  return renewKeyframes(state, state.clips.filter(hasKeyframes));
}

/**
 * Brings ducked clips in step with an edit: those that it changed, and those near to a clip that it moved, muted or gave
 * another type. All others keep their envelopes, also what someone has changed of these by hand.
 */
export function regenerateDucking(before: SessionState, state: SessionState): SessionState {
  if (before.clips === state.clips) return state;
  const ducked = state.clips.filter(hasKeyframes);
  if (ducked.length === 0) return state;
  const [gone, come] = changedClips(before.clips, state.clips);
  const movedNear = indexTriggers([...movedTriggers(gone, come), ...movedTriggers(come, gone)]);
  const keys = new Map(gone.map((clip) => [clip.id, duckingKey(clip)]));
  const outdated = new Set(come.filter((clip) => duckingKey(clip) !== keys.get(clip.id)));
  const isOutdated = (clip: Clip) =>
    outdated.has(clip) || triggersOf(clip, movedNear, state.sampleRate).length > 0;
  return renewKeyframes(state, ducked.filter(isOutdated));
}

/** Those that are in one of the lists only. */
function changedClips(before: readonly Clip[], after: readonly Clip[]): [gone: Clip[], come: Clip[]] {
  // Most edits leave nearly all clips as they are, and where they are.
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

/** What a clip's keyframes depend on in itself. */
function duckingKey({ start, length, soundAssistant }: Clip): string {
  return JSON.stringify([start, length, soundAssistant?.ducking]);
}

function renewKeyframes(state: SessionState, clips: readonly Clip[]): SessionState {
  if (clips.length === 0) return state;
  const near = indexTriggers(state.clips);
  const ids = clips.map(({ id }) => id);
  return updateClips(state, ids, (clip) => {
    const { on, generated = false, ...shape } = clip.soundAssistant!.ducking!;
    const triggers = on ? triggersOf(clip, near, state.sampleRate) : [];
    const made = generateDuckingEnvelope({ ...shape, clip, triggers, rate: state.sampleRate });
    const volumeEnv = isSameEnvelope(made, clip.volumeEnv) ? clip.volumeEnv : made;
    if (generated === on) return { volumeEnv };
    const ducking = { ...clip.soundAssistant!.ducking!, generated: on };
    return { volumeEnv, soundAssistant: { ...clip.soundAssistant!, ducking } };
  });
}

function isSameEnvelope(a: Envelope, b: Envelope): boolean {
  return a.length === b.length && a.every(({ t, v }, i) => t === b[i].t && v === b[i].v);
}

/** Those clips that others made room for at another place, if at all, in the other list. */
function movedTriggers(clips: readonly Clip[], others: readonly Clip[]): Clip[] {
  const keyOf = ({ id, start, length, mute, soundAssistant }: Clip) =>
    [id, start, length, mute, soundAssistant?.type].join();
  const there = new Set(others.map(keyOf));
  return clips.filter((clip) => !there.has(keyOf(clip)));
}

/** Finds the clips between two frames that others may make room for. */
type TriggersNear = (from: number, to: number) => Clip[];

/** The triggers that shape a clip's keyframes. */
function triggersOf({ id, start, length, soundAssistant }: Clip, near: TriggersNear, rate: number): Span[] {
  const { against, ...shape } = soundAssistant!.ducking!;
  const { gap } = duckingTimes(shape, rate);
  return near(start - gap, start + length + gap)
    .filter((clip) => clip.id !== id && against.includes(clip.soundAssistant!.type))
    .map((clip) => [clip.start, clipEnd(clip)]);
}

/** Looks at none but those in question, so that thousands of ducked clips take no longer than thousands of others. */
function indexTriggers(clips: readonly Clip[]): TriggersNear {
  const triggers = clips.filter(({ soundAssistant, mute }) => soundAssistant && !mute);
  triggers.sort((a, b) => a.start - b.start);
  let last = Number.NEGATIVE_INFINITY;
  /** The last end of each and all before it. */
  const ends = triggers.map((clip) => (last = Math.max(last, clipEnd(clip))));
  return (from, to) => {
    const found: Clip[] = [];
    for (let i = lowerBound(ends, from); i < triggers.length && triggers[i].start <= to; i++) {
      if (clipEnd(triggers[i]) >= from) found.push(triggers[i]);
    }
    return found;
  };
}
