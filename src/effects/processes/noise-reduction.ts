/*
 * Streams the channels through one effect instance, and cuts the effect's latency from the start
 * of its output. Channels that are not selected are processed too, but not written.
 */
import { type NoisePrint, noisePrintBlob } from '../noise-print';
import type { CurvePoint } from '../params';
import { readPieces } from '../pieces';
import type { EffectJob } from '../range-job';

/**
 * Processes all channels with one instance of the live kernel, since the noise print has a spectrum for each channel.
 */
export async function reduceNoise(
  job: EffectJob<{ readonly curve: readonly CurvePoint[] }, { readonly noisePrint: NoisePrint }>,
  kind: number,
): Promise<void> {
  const { channels, length, rate, values, params, extra, dsp, onProgress } = job;
  const data = [{ slot: 0, values: noisePrintBlob(extra.noisePrint, values.curve) }];
  const effect = dsp.startEffect(kind, rate, channels.length, params, data);
  const { latency } = effect;
  // The silence read after the range pushes the last `latency` frames out of the kernel.
  for await (const { from, to, samples } of readPieces(channels, length + latency)) {
    effect.process(samples);
    // The latency can span pieces: at 600,000 frames, a first piece of 524,288 is dropped whole,
    // and the second loses 75,712.
    const skipped = Math.max(0, latency - from);
    for (const [c, channel] of channels.entries()) {
      if (channel.selected && skipped < to - from) channel.write(samples[c].subarray(skipped));
    }
    onProgress(to / (length + latency));
  }
  effect.free();
}
