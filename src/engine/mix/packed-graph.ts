import { clamp } from '../../core/numbers';
import { onceFor } from '../../core/once-for';
import type { ChainEntry } from './chain';
import { type ClipTable, packClips } from './clip-table';
import { type Envelope, packEnvelope } from './envelope';
import { cosineCurve } from './fade';
import { automationFrames } from './fader';
import type { Handover, MixClip, MixGraph, MixMaster, MixTrack } from './graph';

/** Clips that sound together: those without effects, or those that go through one chain. */
export interface ClipGroup {
  /** The name of the chain; null for those without effects. */
  readonly id: string | null;
  readonly clips: ClipTable;
  readonly fx?: ChainEntry[];
  /** From the first frame that the effects hear to the last clip's end. */
  readonly start: number;
  readonly end: number;
  /** Where the first clip begins. What the effects make before it is not heard. */
  readonly heard: number;
  /** For how many frames it comes in from there. */
  readonly rise: number;
  /** Frames for which the effects ring on. */
  readonly tail: number;
}

/** A track as the mixer takes it: however many clips and envelope points it has, they are a few rows of numbers. */
export interface PackedTrack extends Omit<MixTrack, 'clips' | 'volumeEnv' | 'panEnv'> {
  readonly clips: readonly ClipGroup[];
  readonly volumeEnv?: Envelope;
  readonly panEnv?: Envelope;
}

export interface PackedMaster extends Omit<MixMaster, 'volumeEnv'> {
  readonly volumeEnv?: Envelope;
}

export interface PackedGraph extends Omit<MixGraph, 'tracks' | 'master'> {
  readonly tracks: readonly PackedTrack[];
  readonly master: PackedMaster;
}

/**
 * What has not changed since an earlier graph is packed already, and comes as the same object: graphs never change once
 * they were handed over.
 */
export const packGraph = onceFor(
  ({ tracks, master = {}, ...rest }: MixGraph): PackedGraph => ({
    ...rest,
    tracks: tracks.map(packTrack),
    master: { ...master, volumeEnv: master.volumeEnv && packEnvelope(master.volumeEnv) },
  }),
);

/** Every effect of a graph: of its master, tracks and clips. */
export function effectsOf({ master, tracks }: PackedGraph): ChainEntry[] {
  const effects = [...(master.fx ?? [])];
  for (const { fx, clips } of tracks) {
    if (fx) effects.push(...fx);
    for (const group of clips) if (group.fx) effects.push(...group.fx);
  }
  return effects;
}

const packTrack = onceFor(
  (track: MixTrack): PackedTrack => ({
    ...track,
    clips: groupClips(track.clips),
    volumeEnv: track.volumeEnv && packEnvelope(track.volumeEnv),
    panEnv: track.panEnv && packEnvelope(track.panEnv),
  }),
);

/** One group for the clips without effects, and one for each chain. */
const groupClips = onceFor((clips: readonly MixClip[]): ClipGroup[] => {
  const groups = new Map<string | null, MixClip[]>();
  for (const clip of clips) {
    const id = clip.fx?.length ? (clip.chain ?? clip.id) : null;
    const members = groups.get(id);
    if (members) members.push(clip);
    else groups.set(id, [clip]);
  }
  return [...groups].map(([id, members]) => {
    const heard = firstStart(members);
    const all = id === null ? members : [...members.flatMap(runInOf), ...members];
    return {
      id,
      clips: packClips(all),
      fx: id === null ? undefined : members[0].fx,
      start: Math.min(heard, firstStart(all)),
      end: members.reduce(
        (last, { start, length }) => Math.max(last, start + length),
        Number.NEGATIVE_INFINITY,
      ),
      heard,
      rise: members.reduce((rise, clip) => (clip.runIn ? riseOf(clip) : rise), 0),
      tail: members.reduce((longest, { fxTail = 0 }) => Math.max(longest, fxTail), 0),
    };
  });
});

/** For how long the effects of a clip come in that fades in: they still swing from its run-in. */
function riseOf({ handover, fadeIn, base = 0 }: MixClip): number {
  if (handover) return handover[1] - handover[0];
  return base > 0 ? 0 : clamp(fadeIn, 0, automationFrames);
}

function firstStart(clips: readonly MixClip[]): number {
  return clips.reduce((first, { start }) => Math.min(first, start), Number.POSITIVE_INFINITY);
}

/** The share of a run-in that fades out before a clip that fades in. Its end would ring in the effects as a click. */
const fadingShare = 0.25;

/** What a clip's chain hears before the clip, at the level at which that begins. */
function runInOf(clip: MixClip): MixClip[] {
  const { runIn = 0, base = 0, fadeIn, handover } = clip;
  if (runIn === 0) return [];
  const before = {
    ...clip,
    handover: handover && mirrored(handover),
    ramps: undefined,
    start: clip.start - runIn,
    offset: clip.offset - runIn,
    length: runIn,
    base: base - runIn,
    full: clip.full ?? clip.length,
  };
  if (fadeIn > 0 && base > 0) return [before];
  const constant = { ...before, fadeIn: Number.NEGATIVE_INFINITY };
  if (fadeIn <= 0) return [constant];
  return [{ ...constant, full: 0, fadeOut: fadingShare * runIn, fadeOutCurve: cosineCurve }];
}

/** A clip that comes out of silence has its run-in go there just as smoothly. */
function mirrored([silent, full]: Handover): Handover {
  return [silent, 2 * silent - full];
}
