import type { SampleChannel } from '../../audio/samples';
import { modulo } from '../../core/numbers';
import { WeakMemo } from '../../core/weak-memo';
import { chainCacheKey } from '../../effects/rack/rack-chain';
import type { MixClip, OverlapFade } from '../../engine/mix/graph';
import { sourceKey } from '../../engine/mix/sources';
import { uncutFadeLength } from '../edits/fades';
import type { Pool } from '../pool';
import { clipEnd, clipsOnTrack } from '../queries';
import type { Clip, ClipEdge, SessionState, Track } from '../records';
import { effectsTail, slotChain } from './chains';
import { hasClick } from './clicks';
import { dbEnvelopeToGain, dbToGain, envelopeOfPiece, envelopeValueAt, panEnvelopeToUnit } from './levels';
import { type ClipParts, clipRenderParts, fadeGainAt, loopPieces } from './parts';
import { chainFingerprint, shareChains } from './shared-chains';
import { type PlayedClip, type PlayedSpan, playedSpans } from './splices';

export interface ClipContext {
  readonly state: SessionState;
  readonly pool: Pool;
  /** Null: all clips are audible. */
  readonly clipIds: ReadonlySet<string> | null;
}

const clipLists = new WeakMemo<readonly Clip[], MixClip[]>();
const noClips: MixClip[] = [];

/** The audible clips of a track: a piece for each part that no other clip covers, and one for each pass of a loop. */
export function clipsOf(track: Track, { state, pool, clipIds }: ClipContext): MixClip[] {
  if (track.type !== 'audio') return noClips;
  const clips = clipsOnTrack(state, track.id);
  if (clips.length === 0) return noClips;
  const sources = clips.map(({ sourceId }) => pool.get(sourceId)?.channels);
  const mono = track.channels === 1;
  const { sampleRate: rate } = state;
  const inputs = [clipIds, mono, state.autoCrossfade, rate, chainCacheKey(), ...sources];
  return clipLists.get(clips, inputs, () => {
    const rendered = clipRenderParts(state, track.id);
    const played = new Map<Clip, MixedClip>();
    for (const [index, clip] of clips.entries()) {
      const channels = sources[index];
      const parts = rendered.get(clip.id);
      if (channels?.[0]?.length && parts) {
        played.set(clip, mixedClip(clip, channels, { ...parts, mono, rate }));
      }
    }
    const pieces = playedSpans([...played.values()], rate)
      .filter(({ clip }) => !clipIds || clipIds.has(clip.id))
      .flatMap((span) => piecesIn(span, played.get(span.clip)!));
    return shareChains(pieces, rate);
  });
}

interface MixedClip extends PlayedClip {
  readonly common: CommonFields;
  /** The frames of the fade in that were cut off before the clip. */
  readonly fadeOffset: number;
  readonly sourceLength: number;
}

/** The pieces of a clip that play in a span: one for each pass of a loop. */
function piecesIn(
  { clip, start, end, spliceFade }: PlayedSpan,
  { common, fadeOffset, sourceLength, overlapFades }: MixedClip,
): MixClip[] {
  return loopPieces(clip, start, end, sourceLength).map((piece) => {
    const made = { ...common, ...piece, base: piece.start - clip.start + fadeOffset };
    if (spliceFade) made.spliceFade = spliceFade;
    // The continuation of a sound beyond an edge ignores the fades at that edge.
    const edge = spliceFade?.[1];
    const fadesBelow = overlapFades?.filter(
      (fade) =>
        fade.start < piece.start + piece.length &&
        fade.end > piece.start &&
        fade.start !== edge &&
        fade.end !== edge,
    );
    if (fadesBelow?.length) made.overlapFades = fadesBelow;
    // Without a fade, a clip has its full level beyond its edges, too.
    if (start >= clipEnd(clip) && common.fadeOut === 0) made.full = Number.POSITIVE_INFINITY;
    if (start < clip.start && common.fadeIn === 0) made.fadeIn = Number.NEGATIVE_INFINITY;
    return made;
  });
}

type Rendered = ClipParts & { readonly mono: boolean; readonly rate: number };

function mixedClip(clip: Clip, channels: readonly SampleChannel[], rendered: Rendered): MixedClip {
  const { parts, fadeIn } = rendered;
  const overlapFades = rendered.overlapFades?.map((fade) => extendBeyondEdges(clip, fade));
  const fadeOffset = fadeIn.cut?.[0] ?? 0;
  const common = commonFields(clip, channels, rendered, fadeOffset);
  const sourceLength = channels[0].length;
  const { start, offset, loop } = clip;
  const position = loop ? modulo(offset - start, sourceLength) : offset - start;
  const alignment = `${common.source} ${position}`;
  const soundKey = `${alignment} ${common.gain} ${common.fx && chainFingerprint(common.fx)}`;
  const edgeSound = (edge: ClipEdge) => {
    const fadeGain = fadeGainAt(clip, edge, rendered);
    if (fadeGain === 0) return null;
    const frame = edge === 'in' ? 0 : clip.length;
    const levels = [
      envelopeValueAt(clip.volumeEnv, 'volume', frame),
      envelopeValueAt(clip.panEnv, 'pan', frame),
    ];
    return [soundKey, start + frame, fadeGain, ...levels].join(' ');
  };
  const edgeSounds = { in: edgeSound('in'), out: edgeSound('out') };
  const framesBefore = common.fadeIn === 0 ? offset : Math.min(offset, fadeOffset);
  return {
    clip,
    parts,
    alignment,
    edgeSounds,
    overlapFades,
    framesBefore,
    hasClick(frame, side) {
      const at = offset + frame - start;
      return hasClick(channels, loop ? modulo(at, sourceLength) : at, side, rendered.rate);
    },
    common,
    fadeOffset,
    sourceLength,
  };
}

/** Extends a fade at an edge of a clip to what plays of its source beyond that edge. */
function extendBeyondEdges(clip: Clip, fade: OverlapFade): OverlapFade {
  return {
    ...fade,
    start: fade.start === clip.start ? Number.NEGATIVE_INFINITY : fade.start,
    end: fade.end === clipEnd(clip) ? Number.POSITIVE_INFINITY : fade.end,
  };
}

/** The fields that all audible pieces of a clip share. */
type CommonFields = Omit<MixClip, 'start' | 'offset' | 'length' | 'base'>;

function commonFields(
  clip: Clip,
  channels: readonly SampleChannel[],
  { fadeIn, fadeOut, mono, rate }: Rendered,
  fadeOffset: number,
): CommonFields {
  const fields: CommonFields = {
    id: clip.id,
    source: sourceKey(channels),
    channels: channels.length,
    gain: dbToGain(clip.gain),
    fadeIn: uncutFadeLength(fadeIn),
    fadeInCurve: fadeIn.curve,
    fadeOut: uncutFadeLength(fadeOut),
    fadeOutCurve: fadeOut.curve,
    full: fadeOffset + clip.length + (fadeOut.cut?.[0] ?? 0),
  };
  if (mono && channels.length > 1) fields.mono = true;
  const { volumeEnv, panEnv, length } = clip;
  if (volumeEnv.length > 0) fields.gainEnv = dbEnvelopeToGain(envelopeOfPiece(volumeEnv, length, fadeOffset));
  if (panEnv.length > 0) fields.panEnv = panEnvelopeToUnit(envelopeOfPiece(panEnv, length, fadeOffset));
  const fx = clip.fx.length > 0 ? slotChain(clip.fx, { prefix: 'clip', rate }) : [];
  if (fx.length > 0) Object.assign(fields, { fx, fxTail: effectsTail(clip.fx, rate) });
  return fields;
}
