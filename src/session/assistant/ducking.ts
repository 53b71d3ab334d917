import { updateClips } from '../edits/clips';
import { cropEnvelope } from '../edits/envelopes';
import { clipEnd } from '../queries';
import type { Clip, Envelope, EnvelopePoint, SessionState } from '../records';
import type { AudioType, DuckingSettings } from './settings';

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
  const heard = cropEnvelope(points, clip.start, clip.length);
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
  const [old, current] = [new Set(before.clips), new Set(state.clips)];
  const gone = before.clips.filter((clip) => !current.has(clip));
  const movedNear = indexTriggers(
    movedTriggers(
      gone,
      state.clips.filter((clip) => !old.has(clip)),
    ),
  );
  const keys = new Map(gone.map((clip) => [clip.id, duckingKey(clip)]));
  const isOutdated = (clip: Clip) =>
    (!old.has(clip) && duckingKey(clip) !== keys.get(clip.id)) ||
    triggersOf(clip, movedNear, state.sampleRate).length > 0;
  return renewKeyframes(state, ducked.filter(isOutdated));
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
  const near = indexTriggers(state.clips.flatMap(toTrigger));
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

/** A clip that others may make room for. */
interface Trigger {
  readonly clipId: string;
  readonly type: AudioType;
  readonly span: Span;
}

function toTrigger(clip: Clip): Trigger[] {
  const { id: clipId, start, mute, soundAssistant } = clip;
  return soundAssistant && !mute ? [{ clipId, type: soundAssistant.type, span: [start, clipEnd(clip)] }] : [];
}

/** Those that are in one of the lists only. */
function movedTriggers(before: readonly Clip[], after: readonly Clip[]): Trigger[] {
  const [old, current] = [before, after].map(
    (clips) => new Map(clips.flatMap(toTrigger).map((trigger) => [Object.values(trigger).join(), trigger])),
  );
  const missing = (from: typeof old, other: typeof old) =>
    [...from].filter(([key]) => !other.has(key)).map(([, trigger]) => trigger);
  return [...missing(old, current), ...missing(current, old)];
}

/** Finds the triggers between two frames. */
type TriggersNear = (from: number, to: number) => Trigger[];

/** The triggers that shape a clip's keyframes. */
function triggersOf({ id, start, length, soundAssistant }: Clip, near: TriggersNear, rate: number): Span[] {
  const { against, ...shape } = soundAssistant!.ducking!;
  const { gap } = duckingTimes(shape, rate);
  return near(start - gap, start + length + gap)
    .filter(({ clipId, type }) => clipId !== id && against.includes(type))
    .map(({ span }) => span);
}

/** Looks at none but those in question, so that thousands of ducked clips take no longer than thousands of others. */
function indexTriggers(triggers: readonly Trigger[]): TriggersNear {
  const sorted = triggers.toSorted((a, b) => a.span[0] - b.span[0]);
  let last = Number.NEGATIVE_INFINITY;
  /** The last end of each and all before it. */
  const ends = sorted.map(({ span }) => (last = Math.max(last, span[1])));
  return (from, to) => {
    const found: Trigger[] = [];
    for (let i = firstAtLeast(ends, from); i < sorted.length && sorted[i].span[0] <= to; i++) {
      if (sorted[i].span[1] >= from) found.push(sorted[i]);
    }
    return found;
  };
}

function firstAtLeast(ascending: readonly number[], value: number): number {
  let low = 0;
  let high = ascending.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ascending[middle] < value) low = middle + 1;
    else high = middle;
  }
  return low;
}
