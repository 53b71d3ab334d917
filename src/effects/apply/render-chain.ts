import { clamp } from '../../core/numbers';
import { EffectChain } from '../../engine/mix/effect-chain';
import { EffectHost } from '../../engine/mix/effect-host';
import { automationFrames } from '../../engine/mix/fader';
import { makeBuffers } from '../../engine/mix/sum';
import { type MixEffects, makeMixEffects } from '../../engine/mix/surround-effects';
import { channelGroups } from '../channel-groups';
import { readPieces } from '../pieces';
import type { RangeJob } from '../range-job';
import type { RangeWork } from './range-messages';

/** The block size without automation: the largest one that fits into the processor's cache. */
const maxBlockFrames = 4096;

/**
 * Renders a range through a chain of effects, as in live playback, with latency compensation. Throws if an effect can't
 * run.
 */
export async function renderChain(
  job: RangeJob,
  { chain: settings, preRoll = 0, tail }: Extract<RangeWork, { type: 'chain' }>,
): Promise<void> {
  // After a pre-roll, effects with a tail fade in over a block, which has to be as short as in live playback.
  const blockFrames = preRoll > 0 ? automationFrames : maxBlockFrames;
  const host = new EffectHost(job.dsp.x, job.rate, { strict: true, blockFrames });
  const isSurround = job.channels.length === 6 && settings.fx?.some(({ channels }) => channels === 6);
  const groups = (isSurround ? [job.channels] : channelGroups(job.channels)).filter((group) =>
    group.some(({ selected }) => selected),
  );
  for (const [index, group] of groups.entries()) {
    const chain = isSurround ? makeMixEffects(host, 6) : new EffectChain(host, 2);
    chain.set(settings);
    const { latency } = chain;
    const length = job.length + tail + latency;
    for await (const { from, to, samples } of readPieces(group, length)) {
      const process = (start: number, end: number, isPreRoll: boolean) => {
        const part = samples.map((channel) => channel.subarray(start, end));
        if (chain instanceof EffectChain) processPart(chain, host, part, isPreRoll);
        else processSurround(chain, part, isPreRoll);
      };
      const preRollEnd = clamp(preRoll - from, 0, to - from);
      process(0, preRollEnd, true);
      process(preRollEnd, to - from, false);
      const skipped = Math.max(0, latency - from);
      for (const [c, channel] of group.entries()) {
        if (skipped === 0) channel.transfer(samples[c]);
        else if (skipped < to - from) channel.write(samples[c].subarray(skipped));
      }
      job.onProgress((index + to / length) / groups.length);
    }
    chain.free();
  }
}

/** Processes part of a mono or stereo signal in place. Mono is sent to both channels, and the outputs are averaged. */
function processPart(
  chain: EffectChain,
  host: EffectHost,
  samples: readonly Float32Array[],
  isPreRoll: boolean,
): void {
  const { length } = samples[0];
  for (let at = 0; at < length; at += host.blockFrames) {
    const frames = Math.min(host.blockFrames, length - at);
    for (let c = 0; c < 2; c++) {
      host.samples.set((samples[c] ?? samples[0]).subarray(at, at + frames), c * frames);
    }
    if (isPreRoll) chain.preRollSamples(frames);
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

const surroundBuffers = makeBuffers(6);

/** Processes part of a 5.1 signal in place. Effects without surround support process pairs of channels. */
function processSurround(chain: MixEffects, samples: readonly Float32Array[], isPreRoll: boolean): void {
  const { length } = samples[0];
  for (let at = 0; at < length; at += surroundBuffers[0].length) {
    const frames = Math.min(surroundBuffers[0].length, length - at);
    for (const [c, channel] of surroundBuffers.entries()) channel.set(samples[c].subarray(at, at + frames));
    chain.process(surroundBuffers, frames, isPreRoll);
    for (const [c, channel] of surroundBuffers.entries()) samples[c].set(channel.subarray(0, frames), at);
  }
}
