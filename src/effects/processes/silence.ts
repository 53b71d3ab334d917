import type { FrameSpan } from '../../core/frame-spans';
import { pieceFrames, readPieces } from '../pieces';
import type { EffectJob } from '../range-job';
import {
  audioRegionMarkers,
  blockPeaksDb,
  cutSilences,
  findSilences,
  type SilenceValues,
  silenceBlockSize,
} from '../silence';

/** Shortens silences. The remaining audio shares the original samples. */
export async function shortenSilences(
  job: EffectJob<SilenceValues & { readonly keep: number }>,
): Promise<void> {
  const silences = await detectSilences(job);
  const kept = cutSilences(silences, job.length, Math.round((job.values.keep * job.rate) / 1000));
  for (const channel of job.channels) for (const [from, to] of kept) channel.keep(from, to);
}

/** Adds markers to the audio between silences, which stays unchanged. */
export async function markSounds(
  job: EffectJob<SilenceValues & { readonly padding: number }>,
): Promise<void> {
  const silences = await detectSilences(job);
  const padding = Math.round((job.values.padding * job.rate) / 1000);
  for (const marker of audioRegionMarkers(silences, job.length, padding)) job.addMarker(marker);
  for (const channel of job.channels) channel.keep(0, job.length);
}

async function detectSilences({
  channels,
  length,
  rate,
  values,
  dsp,
  onProgress,
}: EffectJob<SilenceValues>): Promise<FrameSpan[]> {
  const block = silenceBlockSize(rate);
  const peaks = new Float32Array(Math.ceil(length / block));
  const selected = channels.filter((channel) => channel.selected);
  for await (const { from, to, samples } of readPieces(
    selected,
    length,
    pieceFrames - (pieceFrames % block),
  )) {
    for (const piece of samples) {
      dsp.peaks(piece, block).forEach((peak, i) => {
        const at = from / block + i;
        peaks[at] = Math.max(peaks[at], peak);
      });
    }
    onProgress(to / length);
  }
  return findSilences(blockPeaksDb(peaks), block, rate, length, values);
}
