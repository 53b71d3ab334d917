import type { FrameSpan } from '../../core/frame-spans';
import { memoize } from '../../core/memoize';
import { clamp } from '../../core/numbers';
import type { ChainEntry } from './chain';
import { ClipReader, type ClipTable, packClips } from './clip-table';
import { type Envelope, packEnvelope } from './envelope';
import { cosineCurve } from './fade';
import { automationFrames } from './fader';
import type { MixClip, MixGraph, MixMaster, MixTrack, SpliceFade } from './graph';

/** Clips that are processed together: all without effects, or all that share a chain. */
export interface ClipGroup {
  /** The id of the chain. Null: no effects. */
  readonly id: string | null;
  readonly clips: ClipTable;
  readonly fx?: ChainEntry[];
  /** The first frame that the effects get, including pre-roll, and the end of the last clip. */
  readonly start: number;
  readonly end: number;
  /** The start of the first clip. The effects' output is muted until then. */
  readonly audibleStart: number;
  /** The length of the fade in from there, in frames. */
  readonly fadeIn: number;
  /** The tail of the effects, in frames. */
  readonly tail: number;
}

/** A track for the mixer, with its clips and envelopes in typed arrays. */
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

/** Packs a graph. Memoized, so that unchanged tracks and clips stay the same objects. */
export const packGraph = memoize(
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

/** The longest pre-roll that an enabled effect of a chain needs, in frames. */
export function preRollOfChain(chain: readonly ChainEntry[] = []): number {
  return chain.reduce((longest, { enabled, preRoll = 0 }) => Math.max(longest, enabled ? preRoll : 0), 0);
}

/** The first frame from `from` on at which a group has clips, including a pre-roll of their own. Infinity: none. */
export function nextClipFrame({ clips }: ClipGroup, from: number): number {
  const clip = new ClipReader(clips);
  const next = clip.rowFrom(from);
  if (next > 0) {
    clip.moveTo(next - 1);
    if (clip.latestEnd > from) return from;
  }
  if (next === clip.count) return Number.POSITIVE_INFINITY;
  clip.moveTo(next);
  return clip.start;
}

/** The audible spans of a group's clips between two frames. They may exceed this range. */
export function audibleSpans({ clips, audibleStart }: ClipGroup, from: number, to: number): FrameSpan[] {
  const clip = new ClipReader(clips);
  const spans: FrameSpan[] = [];
  for (let row = clip.rowFrom(to) - 1; row >= 0; row--) {
    clip.moveTo(row);
    if (clip.latestEnd <= from) break;
    if (clip.end > from) spans.push([Math.max(clip.start, audibleStart), clip.end]);
  }
  return spans;
}

/** The minimum silence at the end of a pre-roll, in frames. Longer than the latency of most chains. */
export const preRollPause = 12_032;

/** The distance from the beginning of a pre-roll to that of its clips, in frames. `length` is that of its audio. */
export function preRollDistance(length: number, pause = preRollPause): number {
  return length > 0 ? length + pause + automationFrames : 0;
}

/** Returns the number of frames by which pre-rolls read the audio of each track ahead of playback. */
export function preRollLookahead({ tracks, master }: PackedGraph): (track: PackedTrack) => number {
  const buses = tracks.filter(({ bus }) => bus);
  const shared = Math.max(...[master, ...buses].map(({ fx }) => preRollOfChain(fx)));
  // Pre-rolls end before those of cut clips, and read the audio behind them.
  const clipPreRoll = Math.max(0, ...tracks.map(clipPreRollOf));
  return (track) => {
    const length = Math.max(shared, preRollOfTrack(track));
    // Pre-rolls skip gaps, and may be processed all at once.
    return length > 0 ? preRollDistance(length) + length + clipPreRoll : 0;
  };
}

/** The longest pre-roll that clips of a track have themselves, in frames. */
const clipPreRollOf = memoize(({ clips }: PackedTrack) =>
  clips.reduce((longest, { start, audibleStart }) => Math.max(longest, audibleStart - start), 0),
);

/** The longest pre-roll that the effects of a track and its clips need, in frames. */
const preRollOfTrack = memoize(({ fx, clips }: PackedTrack) =>
  clips.reduce((longest, group) => Math.max(longest, preRollOfChain(group.fx)), preRollOfChain(fx)),
);

const packTrack = memoize(
  (track: MixTrack): PackedTrack => ({
    ...track,
    clips: groupClips(track.clips),
    volumeEnv: track.volumeEnv && packEnvelope(track.volumeEnv),
    panEnv: track.panEnv && packEnvelope(track.panEnv),
  }),
);

/** One group for the clips without effects, and one for each chain. */
const groupClips = memoize((clips: readonly MixClip[]): ClipGroup[] => {
  const groups = new Map<string | null, MixClip[]>();
  for (const clip of clips) {
    const id = clip.fx?.length ? (clip.chain ?? clip.id) : null;
    const members = groups.get(id);
    if (members) members.push(clip);
    else groups.set(id, [clip]);
  }
  return [...groups].map(([id, members]) => {
    const audibleStart = firstStart(members);
    const all = id === null ? members : [...members.flatMap(preRollOf), ...members];
    return {
      id,
      clips: packClips(all),
      fx: id === null ? undefined : members[0].fx,
      start: Math.min(audibleStart, firstStart(all)),
      end: members.reduce(
        (last, { start, length }) => Math.max(last, start + length),
        Number.NEGATIVE_INFINITY,
      ),
      audibleStart,
      fadeIn: members.reduce((fadeIn, clip) => (clip.preRoll ? fadeInAfterPreRoll(clip) : fadeIn), 0),
      tail: members.reduce((longest, { fxTail = 0 }) => Math.max(longest, fxTail), 0),
    };
  });
});

/** The length of the fade in that hides the tail of a pre-roll, in frames. 0: none. */
function fadeInAfterPreRoll({ spliceFade, fadeIn, base = 0 }: MixClip): number {
  if (spliceFade) return spliceFade[1] - spliceFade[0];
  return base > 0 ? 0 : clamp(fadeIn, 0, automationFrames);
}

function firstStart(clips: readonly MixClip[]): number {
  return clips.reduce((first, { start }) => Math.min(first, start), Number.POSITIVE_INFINITY);
}

/**
 * The fraction of a pre-roll that fades out, for clips that fade in. A hard end would ring in the effects as a click.
 */
const fadedFraction = 0.25;
/**
 * The longest such fade for effects that need a pre-roll, in frames. Longer: their estimate of the noise follows it
 * down to silence, and the noise returns. Shorter: other effects in the chain click.
 */
const maxSettlingFade = 1920;

/**
 * Returns the pre-roll as a separate clip that ends where the clip begins, and has the gain that the clip begins with.
 */
function preRollOf(clip: MixClip): MixClip[] {
  const { preRoll = 0, base = 0, fadeIn, spliceFade } = clip;
  if (preRoll === 0) return [];
  const before = {
    ...clip,
    spliceFade: spliceFade && mirrorFade(spliceFade),
    overlapFades: undefined,
    start: clip.start - preRoll,
    offset: clip.offset - preRoll,
    length: preRoll,
    base: base - preRoll,
    full: clip.full ?? clip.length,
  };
  if (fadeIn > 0 && base > 0) return [before];
  const constant = { ...before, fadeIn: Number.NEGATIVE_INFINITY };
  if (fadeIn <= 0) return [constant];
  const maxFade = preRollOfChain(clip.fx) > 0 ? maxSettlingFade : preRoll;
  const fadeOut = Math.min(maxFade, fadedFraction * preRoll);
  return [{ ...constant, full: 0, fadeOut, fadeOutCurve: cosineCurve }];
}

/** Mirrors a crossfade at its silent frame: the pre-roll fades out before it as the clip fades in behind it. */
function mirrorFade([silent, full]: SpliceFade): SpliceFade {
  return [silent, 2 * silent - full];
}
