import type { ChainEntry } from '../../engine/mix/chain';
import { EffectHost } from '../../engine/mix/effect-host';
import { automationFrames } from '../../engine/mix/fader';
import type { RangeJob } from '../definition';
import { readPieces } from '../pieces';
import { signalsOf } from '../signals';

interface ChainSettings {
  readonly entries: readonly ChainEntry[];
  /** Frames by which the chain delays its output. They are left out, so that the result is in time. */
  readonly latency: number;
  readonly tail: number;
}

/** Runs a range through a chain of effects, as it would be heard live. Fails where an effect cannot run. */
export async function renderChain(job: RangeJob, { entries, latency, tail }: ChainSettings): Promise<void> {
  const host = new EffectHost(job.dsp.x, job.rate, { strict: true });
  const onSix = job.channels.length === 6 && entries.some(({ channels }) => channels === 6);
  const signals = (onSix ? [job.channels] : signalsOf(job.channels)).filter((signal) =>
    signal.some(({ selected }) => selected),
  );
  const length = job.length + tail + latency;
  const total = length * signals.length;
  for (const [index, signal] of signals.entries()) {
    const chain = host.makeChain(entries, onSix ? 6 : 2);
    host.reset();
    // A mono signal feeds both sides, and comes back as their mean.
    const block = Array.from({ length: onSix ? 6 : 2 }, () => new Float64Array(automationFrames));
    for await (const { from, to, samples } of readPieces(signal, length)) {
      for (let at = 0; at < to - from; at += automationFrames) {
        const frames = Math.min(automationFrames, to - from - at);
        block.forEach((side, c) => {
          const input = samples[c] ?? samples[0];
          for (let i = 0; i < frames; i++) side[i] = input[at + i];
        });
        chain?.process(block, frames);
        if (signal.length === 1) {
          for (let i = 0; i < frames; i++) block[0][i] = (block[0][i] + block[1][i]) / 2;
        }
        samples.forEach((output, c) => {
          for (let i = 0; i < frames; i++) output[at + i] = block[c][i];
        });
      }
      const late = Math.max(0, latency - from);
      samples.forEach((output, c) => {
        if (late < output.length) signal[c].write(output.subarray(late));
      });
      job.onProgress((index * length + to) / total);
    }
  }
}
