import type { SampleChannel } from '../../audio/samples';
import { chainSetting } from '../../effects/rack/rack-chain';
import type { MixClip } from '../../engine/mix/graph';
import { sourceKey } from '../../engine/mix/sources';
import { wholeFade } from '../edits/fades';
import type { Pool } from '../pool';
import { clipsOnTrack } from '../queries';
import type { Clip, SessionState, Track } from '../records';
import { effectsTail, slotChain } from './chains';
import { Kept } from './kept';
import { dbEnvelopeToGain, dbToGain, envelopeOfPiece, panEnvelopeToUnit } from './levels';
import { type ClipParts, clipRenderParts, loopPieces } from './parts';
import { shareChains } from './shared-chains';

export interface ClipContext {
  readonly state: SessionState;
  readonly pool: Pool;
  /** Only these clips are heard. */
  readonly clipIds: ReadonlySet<string> | null;
}

const clipLists = new Kept<readonly Clip[], MixClip[]>();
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
  const inputs = [clipIds, mono, state.autoCrossfade, rate, chainSetting(), ...heard];
  return clipLists.get(clips, inputs, () => {
    const parts = clipRenderParts(state, track.id);
    const pieces = clips.flatMap((clip, index): MixClip[] => {
      const channels = heard[index];
      const length = channels?.[0]?.length;
      const rendered = parts.get(clip.id);
      if (!channels || !length || !rendered || (clipIds && !clipIds.has(clip.id))) return [];
      const whole = wholeClip(clip, channels, { ...rendered, mono, rate });
      return rendered.parts.flatMap(([start, end]) =>
        loopPieces(clip, start, end, length).map((piece) => ({
          ...whole,
          ...piece,
          base: piece.start - clip.start + cutBefore(rendered),
        })),
      );
    });
    return shareChains(pieces, rate);
  });
}

/** What all the heard pieces of a clip have in common. */
type WholeClip = Omit<MixClip, 'start' | 'offset' | 'length' | 'base'>;

function wholeClip(
  clip: Clip,
  channels: readonly SampleChannel[],
  { fadeIn, fadeOut, mono, rate }: Omit<ClipParts, 'parts'> & { mono: boolean; rate: number },
): WholeClip {
  const before = cutBefore({ fadeIn });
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

/** The frames of a fade that come before a piece of a clip. */
function cutBefore({ fadeIn }: Pick<ClipParts, 'fadeIn'>): number {
  return fadeIn.cut?.[0] ?? 0;
}
