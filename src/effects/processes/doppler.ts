import { readPieces } from '../pieces';
import type { EffectJob } from '../range-job';

/**
 * Renders each channel for one ear. The kernel needs whole channels, since the propagation delay can grow without
 * limit.
 */
export async function shiftDoppler({
  channels,
  length,
  rate,
  params,
  dsp,
  onProgress,
}: EffectJob): Promise<void> {
  const path = dsp.copyIn(params);
  for (const [index, channel] of channels.entries()) {
    if (!channel.selected) continue;
    const ear = channels.length === 1 ? 0 : index === 0 ? -1 : 1;
    const input = dsp.floats(length);
    for await (const { from, samples } of readPieces([channel], length)) input.view().set(samples[0], from);
    const output = dsp.floats(length);
    dsp.x.special_doppler(input.ptr, length, rate, ear, path.ptr, path.n, output.ptr);
    input.free();
    channel.write(output.view());
    output.free();
    onProgress((index + 1) / channels.length);
  }
}
