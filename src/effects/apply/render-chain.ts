import { EffectChain } from '../../engine/mix/effect-chain';
import { EffectHost } from '../../engine/mix/effect-host';
import type { RangeJob } from '../definition';
import { readPieces } from '../pieces';
import { signalsOf } from '../signals';
import type { RangeWork } from './range-messages';

/** Nothing is automated here, so blocks are as long as still fits the processor's fast memory. */
const blockFrames = 4096;

/**
 * Runs a range through a chain of effects, as it would be heard live, and gives it in time whatever the chain's
 * latency. Fails where an effect cannot run.
 */
export async function renderChain(
  job: RangeJob,
  { chain: settings, tail }: Extract<RangeWork, { type: 'chain' }>,
): Promise<void> {
  const host = new EffectHost(job.dsp.x, job.rate, { strict: true, blockFrames });
  const onSix = job.channels.length === 6 && settings.fx?.some(({ channels }) => channels === 6);
  const width = onSix ? 6 : 2;
  const signals = (onSix ? [job.channels] : signalsOf(job.channels)).filter((signal) =>
    signal.some(({ selected }) => selected),
  );
  for (const [index, signal] of signals.entries()) {
    const chain = new EffectChain(host, width);
    chain.set(settings);
    const { latency } = chain;
    const length = job.length + tail + latency;
    for await (const { from, to, samples } of readPieces(signal, length)) {
      processPiece(chain, host, samples, to - from, width);
      const late = Math.max(0, latency - from);
      for (const [c, channel] of signal.entries()) {
        if (late === 0) channel.give(samples[c]);
        else if (late < to - from) channel.write(samples[c].subarray(late));
      }
      job.onProgress((index + to / length) / signals.length);
    }
    chain.free();
  }
}

/** Runs the chain over a piece of a signal, in place. A mono signal feeds both sides and comes back as their mean. */
function processPiece(
  chain: EffectChain,
  host: EffectHost,
  samples: readonly Float32Array[],
  length: number,
  width: number,
): void {
  for (let at = 0; at < length; at += blockFrames) {
    const frames = Math.min(blockFrames, length - at);
    for (let c = 0; c < width; c++) {
      host.samples.set((samples[c] ?? samples[0]).subarray(at, at + frames), c * frames);
    }
    chain.processSamples(frames);
    const output = host.samples;
    if (samples.length === 1) {
      for (let i = 0; i < frames; i++) output[i] = (output[i] + output[frames + i]) / 2;
    }
    for (const [c, channel] of samples.entries()) {
      channel.set(output.subarray(c * frames, (c + 1) * frames), at);
    }
  }
}
