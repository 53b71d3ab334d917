import type { SampleChannel } from '../../audio/samples';
import { modulo } from '../../core/numbers';
import { WeakMemo } from '../../core/weak-memo';
import { chainCacheKey } from '../../effects/rack/rack-chain';
import type { MixClip, Ramp } from '../../engine/mix/graph';
import { sourceKey } from '../../engine/mix/sources';
import { wholeFade } from '../edits/fades';
import type { Pool } from '../pool';
import { clipEnd, clipsOnTrack } from '../queries';
import type { Clip, ClipEdge, SessionState, Track } from '../records';
import { effectsTail, slotChain } from './chains';
import { hasClick } from './clicks';
import { type PlayedClip, playedSpans } from './handovers';
import { dbEnvelopeToGain, dbToGain, envelopeOfPiece, levelAt, panEnvelopeToUnit } from './levels';
import { type ClipParts, clipRenderParts, fadedAt, loopPieces } from './parts';
import { shareChains, soundOf } from './shared-chains';

export interface ClipContext {
  readonly state: SessionState;
  readonly pool: Pool;
  /** Only these clips are heard. */
  readonly clipIds: ReadonlySet<string> | null;
}

const clipLists = new WeakMemo<readonly Clip[], MixClip[]>();
const noClips: MixClip[] = [];

/**
 * What is heard of a track's clips: a piece for each stretch that no other clip covers, and another for each time that a
 * loop comes round.
 */
export function clipsOf(track: Track, { state, pool, clipIds }: ClipContext): MixClip[] {
  if (track.type !== 'audio') return noClips;
  const clips = clipsOnTrack(state, track.id);
  if (clips.length === 0) return noClips;
  const heard = clips.map(({ sourceId }) => pool.get(sourceId)?.channels);
  const mono = track.channels === 1;
  const { sampleRate: rate } = state;
  const inputs = [clipIds, mono, state.autoCrossfade, rate, chainCacheKey(), ...heard];
  return clipLists.get(clips, inputs, () => {
    const rendered = clipRenderParts(state, track.id);
    const played = new Map<Clip, MixedClip>();
    for (const [index, clip] of clips.entries()) {
      const channels = heard[index];
      const parts = rendered.get(clip.id);
      if (channels?.[0]?.length && parts) {
        played.set(clip, mixedClip(clip, channels, { ...parts, mono, rate }));
      }
    }
    const pieces = playedSpans([...played.values()], rate).flatMap(({ clip, start, end, handover }) => {
      if (clipIds && !clipIds.has(clip.id)) return [];
      const { whole, before, sourceLength, ramps } = played.get(clip)!;
      return loopPieces(clip, start, end, sourceLength).map((piece): MixClip => {
        const made = { ...whole, ...piece, base: piece.start - clip.start + before };
        if (handover) made.handover = handover;
        // What goes on below an edge does so as if nothing began or ended there.
        const edge = handover?.[1];
        const under = ramps?.filter(
          (ramp) =>
            ramp.start < piece.start + piece.length &&
            ramp.end > piece.start &&
            ramp.start !== edge &&
            ramp.end !== edge,
        );
        if (under?.length) made.ramps = under;
        // Beyond its own edges, a clip without a fade is as loud as within.
        if (start >= clipEnd(clip) && whole.fadeOut === 0) made.full = Number.POSITIVE_INFINITY;
        if (start < clip.start && whole.fadeIn === 0) made.fadeIn = Number.NEGATIVE_INFINITY;
        return made;
      });
    });
    return shareChains(pieces, rate);
  });
}

interface MixedClip extends PlayedClip {
  readonly whole: WholeClip;
  /** The frames of a fade that come before this piece of a clip. */
  readonly before: number;
  readonly sourceLength: number;
}

type Rendered = ClipParts & { readonly mono: boolean; readonly rate: number };

function mixedClip(clip: Clip, channels: readonly SampleChannel[], rendered: Rendered): MixedClip {
  const { parts, fadeIn } = rendered;
  const ramps = rendered.ramps?.map((ramp) => goOnBeyond(clip, ramp));
  const before = fadeIn.cut?.[0] ?? 0;
  const whole = wholeClip(clip, channels, rendered, before);
  const sourceLength = channels[0].length;
  const { start, offset, loop } = clip;
  const place = loop ? modulo(offset - start, sourceLength) : offset - start;
  const recording = `${whole.source} ${place}`;
  const sound = `${recording} ${whole.gain} ${whole.fx && soundOf(whole.fx)}`;
  const soundAt = (edge: ClipEdge) => {
    const faded = fadedAt(clip, edge, rendered);
    if (faded === 0) return null;
    const frame = edge === 'in' ? 0 : clip.length;
    const levels = [levelAt(clip.volumeEnv, 'volume', frame), levelAt(clip.panEnv, 'pan', frame)];
    return [sound, start + frame, faded, ...levels].join(' ');
  };
  const heardAt = { in: soundAt('in'), out: soundAt('out') };
  const lead = whole.fadeIn === 0 ? offset : Math.min(offset, before);
  return {
    clip,
    parts,
    recording,
    heardAt,
    ramps,
    lead,
    hasClick(frame, side) {
      const at = offset + frame - start;
      return hasClick(channels, loop ? modulo(at, sourceLength) : at, side, rendered.rate);
    },
    whole,
    before,
    sourceLength,
  };
}

/** A ramp at an edge of a clip, which also holds for what is heard of the clip's source beyond that. */
function goOnBeyond(clip: Clip, ramp: Ramp): Ramp {
  return {
    ...ramp,
    start: ramp.start === clip.start ? Number.NEGATIVE_INFINITY : ramp.start,
    end: ramp.end === clipEnd(clip) ? Number.POSITIVE_INFINITY : ramp.end,
  };
}

/** What all the heard pieces of a clip have in common. */
type WholeClip = Omit<MixClip, 'start' | 'offset' | 'length' | 'base'>;

function wholeClip(
  clip: Clip,
  channels: readonly SampleChannel[],
  { fadeIn, fadeOut, mono, rate }: Rendered,
  before: number,
): WholeClip {
  const whole: WholeClip = {
    id: clip.id,
    source: sourceKey(channels),
    channels: channels.length,
    gain: dbToGain(clip.gain),
    fadeIn: wholeFade(fadeIn),
    fadeInCurve: fadeIn.curve,
    fadeOut: wholeFade(fadeOut),
    fadeOutCurve: fadeOut.curve,
    full: before + clip.length + (fadeOut.cut?.[0] ?? 0),
  };
  if (mono && channels.length > 1) whole.mono = true;
  const { volumeEnv, panEnv, length } = clip;
  if (volumeEnv.length > 0) whole.gainEnv = dbEnvelopeToGain(envelopeOfPiece(volumeEnv, length, before));
  if (panEnv.length > 0) whole.panEnv = panEnvelopeToUnit(envelopeOfPiece(panEnv, length, before));
  const fx = clip.fx.length > 0 ? slotChain(clip.fx, { prefix: 'clip', rate }) : [];
  if (fx.length > 0) Object.assign(whole, { fx, fxTail: effectsTail(clip.fx, rate) });
  return whole;
}
