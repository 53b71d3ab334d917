import { EffectChain } from '../../engine/mix/effect-chain';
import { EffectHost } from '../../engine/mix/effect-host';
import { makeBuffers } from '../../engine/mix/sum';
import { type MixEffects, makeMixEffects } from '../../engine/mix/surround-effects';
import { readPieces } from '../pieces';
import type { RangeJob } from '../range-job';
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
  { chain: settings, runIn = 0, tail }: Extract<RangeWork, { type: 'chain' }>,
): Promise<void> {
  const host = new EffectHost(job.dsp.x, job.rate, { strict: true, blockFrames });
  const onSix = job.channels.length === 6 && settings.fx?.some(({ channels }) => channels === 6);
  const signals = (onSix ? [job.channels] : signalsOf(job.channels)).filter((signal) =>
    signal.some(({ selected }) => selected),
  );
  for (const [index, signal] of signals.entries()) {
    const chain = onSix ? makeMixEffects(host, 6) : new EffectChain(host, 2);
    chain.set(settings);
    const { latency } = chain;
    const length = job.length + tail + latency;
    for await (const { from, to, samples } of readPieces(signal, length)) {
      if (chain instanceof EffectChain) processPiece(chain, host, samples, to - from, runIn - from);
      else processOnSix(chain, samples, to - from, runIn - from);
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

/**
 * Runs the chain over a piece of a signal, in place, whose first frames are a run-in. A mono signal feeds both sides and
 * comes back as their mean.
 */
function processPiece(
  chain: EffectChain,
  host: EffectHost,
  samples: readonly Float32Array[],
  length: number,
  runIn: number,
): void {
  for (let at = 0, frames = 0; at < length; at += frames) {
    frames = Math.min(blockFrames, (at < runIn ? Math.min(runIn, length) : length) - at);
    for (let c = 0; c < 2; c++) {
      host.samples.set((samples[c] ?? samples[0]).subarray(at, at + frames), c * frames);
    }
    if (at < runIn) chain.runInSamples(frames);
    else chain.processSamples(frames);
    const output = host.samples;
    if (samples.length === 1) {
      for (let i = 0; i < frames; i++) output[i] = (output[i] + output[frames + i]) / 2;
    }
    for (const [c, channel] of samples.entries()) {
      channel.set(output.subarray(c * frames, (c + 1) * frames), at);
    }
  }
}

const six = makeBuffers(6);

/** The same for 5.1, where some effects know all six channels and the others take them two by two. */
function processOnSix(
  chain: MixEffects,
  samples: readonly Float32Array[],
  length: number,
  runIn: number,
): void {
  for (let at = 0, frames = 0; at < length; at += frames) {
    frames = Math.min(six[0].length, (at < runIn ? Math.min(runIn, length) : length) - at);
    for (const [c, channel] of six.entries()) channel.set(samples[c].subarray(at, at + frames));
    chain.process(six, frames, at < runIn);
    for (const [c, channel] of six.entries()) samples[c].set(channel.subarray(0, frames), at);
  }
}
