import { ClipReader } from '../mix/clip-table';
import type { EffectHost } from '../mix/effect-host';
import { automationFrames } from '../mix/fader';
import { Mixer } from '../mix/mixer';
import { type ClipGroup, type PackedGraph, preRollOfChain } from '../mix/packed-graph';
import { makeBuffers } from '../mix/sum';
import type { MixEffects } from '../mix/surround-effects';
import type { RenderProtocol } from './render-messages';
import type { ThreadJob } from './serve-jobs';
import { SourcePrefetcher } from './source-prefetcher';

/** The silence after a pre-roll, in seconds. Lower: the latency and the tail of effects remain audible. */
const pauseSeconds = 0.25;

interface RenderContext {
  /** The first frame that will be rendered. */
  readonly from: number;
  readonly host: EffectHost;
  readonly page: ThreadJob<RenderProtocol>;
}

/** The effects of a clip or a track, and the clips that they process. */
interface Chain {
  readonly effects: MixEffects | null;
  readonly channels: number;
  /** In frames. */
  readonly preRoll: number;
  readonly input: readonly ClipGroup[];
}

/**
 * Processes a pre-roll in all chains of clips and tracks with effects that need one, before an offline render. Else
 * those that estimate the noise floor would leave loud noise at the beginning. They keep the estimate in silence, so
 * the clips may start at any time. All other effects are reset.
 */
export async function settleEffects(
  mixer: Mixer,
  { tracks }: PackedGraph,
  context: RenderContext,
): Promise<void> {
  for (const { id, fx, clips } of tracks) {
    const track = mixer.tracks.get(id);
    if (!track) continue;
    const { channels, effects, players } = track;
    for (const { group, effects } of players) {
      const preRoll = preRollOfChain(group.fx);
      // A clip that was cut may have a pre-roll of its own.
      if (preRoll <= group.audibleStart - group.start) continue;
      await settle({ effects, channels, preRoll, input: [{ ...group, id: null, fx: undefined }] }, context);
    }
    await settle({ effects, channels, preRoll: preRollOfChain(fx), input: clips }, context);
  }
}

/** Processes the beginning of the first clip and what follows, repeatedly if that is short, and then silence. */
async function settle({ effects, channels, preRoll, input }: Chain, context: RenderContext): Promise<void> {
  const { from, host, page } = context;
  if (!effects || preRoll === 0) return;
  const start = firstStart(input, from);
  // Clips that started before settle the effects in the frames before the range.
  if (start < from || start === Number.POSITIVE_INFINITY) return;
  const end = Math.min(start + preRoll, Math.ceil(Math.max(...input.map((group) => group.end))));
  const clips = input.filter((group) => group.start < end && group.end > start);
  const tracks = [{ id: 'input', gain: 1, pan: 0, six: channels === 6, clips }];
  const prefetcher = new SourcePrefetcher(tracks, page);
  const lastFrame = end + automationFrames;
  await prefetcher.fetch(start, lastFrame, lastFrame);
  page.signal.throwIfAborted();

  const mixer = new Mixer(prefetcher.store, { effects: host });
  mixer.set({ tracks, master: {}, surround: channels === 6 });
  const mixed = Array.from({ length: channels }, () => new Float32Array(automationFrames));
  const signal = makeBuffers(channels);
  for (let done = 0; done < preRoll; done += automationFrames) {
    mixer.render(start + (done % (end - start)), automationFrames, mixed);
    for (const [c, samples] of signal.entries()) samples.set(mixed[c]);
    effects.process(signal, automationFrames, true);
  }
  for (let done = 0; done < pauseSeconds * host.rate; done += automationFrames) {
    for (const samples of signal) samples.fill(0);
    effects.process(signal, automationFrames, true);
  }
  effects.endPreRoll();
  mixer.set({ tracks: [], master: {} });
  prefetcher.free();
}

/** The start of the first clip that ends after a frame. */
function firstStart(groups: readonly ClipGroup[], from: number): number {
  let first = Number.POSITIVE_INFINITY;
  for (const { clips, audibleStart } of groups) {
    const clip = new ClipReader(clips);
    for (let row = 0; row < clip.count; row++) {
      clip.moveTo(row);
      if (clip.end > from && clip.start >= audibleStart) first = Math.min(first, clip.start);
    }
  }
  return first;
}
