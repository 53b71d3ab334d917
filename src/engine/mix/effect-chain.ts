import type { DspExports } from '../dsp-exports';
import type { ChainEntry } from './chain';
import { automationFrames } from './fader';
import type { Processor } from './processor';

export const mostChannels = 6;

const room = mostChannels * automationFrames;
const dry = new Float32Array(room);
const wet = new Float32Array(room);

export interface RunningEffect {
  entry: ChainEntry;
  handle: number;
}

/** Effects of the DSP module in a row. Audio crosses into the module's memory once for all of them. */
export class EffectChain implements Processor {
  readonly #dsp: DspExports;
  readonly #block: number;
  readonly #effects: readonly RunningEffect[];
  #samples = new Float32Array(0);

  /** `block` has room for `mostChannels` times `automationFrames` samples in the module's memory. */
  constructor(dsp: DspExports, block: number, effects: readonly RunningEffect[]) {
    this.#dsp = dsp;
    this.#block = block;
    this.#effects = effects;
  }

  process(channels: readonly Float64Array[], frames: number): void {
    const input = this.#view();
    for (let c = 0; c < channels.length; c++) {
      for (let i = 0; i < frames; i++) input[c * frames + i] = channels[c][i];
    }
    for (const { entry, handle } of this.#effects) {
      const { enabled, mix = 1, route } = entry;
      if (enabled && mix >= 1 && !route) this.#dsp.fx_process(handle, this.#block, frames);
      else this.#blend(handle, entry, channels.length, frames);
    }
    const output = this.#view();
    for (let c = 0; c < channels.length; c++) {
      for (let i = 0; i < frames; i++) channels[c][i] = output[c * frames + i];
    }
  }

  /** Runs an effect that leaves some of its input: by its mix, by its route, or all while it is bypassed. */
  #blend(handle: number, { enabled, mix = 1, route }: ChainEntry, channels: number, frames: number): void {
    const input = this.#view();
    for (let i = 0; i < channels * frames; i++) dry[i] = input[i];
    if (route) copyRouted(route.in, dry, input, frames);
    this.#dsp.fx_process(handle, this.#block, frames);
    const output = this.#view();
    for (let i = 0; i < channels * frames; i++) wet[i] = output[i];
    const share = enabled ? Math.min(1, Math.max(0, mix)) : 0;
    for (let c = 0; c < channels; c++) {
      const from = route ? route.out[c] : c;
      const heard = from >= 0 && from < channels ? share : 0;
      for (let i = c * frames, w = from * frames; i < (c + 1) * frames; i++, w++) {
        output[i] = heard === 0 ? dry[i] : dry[i] * (1 - heard) + wet[w] * heard;
      }
    }
  }

  /** The block in the module's memory. When that grows, views made before it are empty. */
  #view(): Float32Array {
    const { buffer } = this.#dsp.memory;
    if (this.#samples.buffer !== buffer) this.#samples = new Float32Array(buffer, this.#block, room);
    return this.#samples;
  }
}

/** The effect's two inputs from the channels named by `route`; silence where it names none. */
function copyRouted(route: readonly number[], from: Float32Array, to: Float32Array, frames: number): void {
  for (let c = 0; c < 2; c++) {
    const heard = route[c] === 0 || route[c] === 1;
    for (let i = 0; i < frames; i++) to[c * frames + i] = heard ? from[route[c] * frames + i] : 0;
  }
}
