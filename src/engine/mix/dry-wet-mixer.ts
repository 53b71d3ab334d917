import { DryPath } from './dry-path';
import { LinearRamp } from './linear-ramp';

interface DryWetSettings {
  /** The gains of the effects' output and input. */
  wet: number;
  dry: number;
  /** The latency of these effects, and of the whole chain, in frames. */
  delay: number;
  latency: number;
}

/** The dry/wet mix of several effects. The dry signal is delayed by their latency. */
export class DryWetMixer {
  readonly #channels: number;
  readonly #path: DryPath;
  readonly #wet = new LinearRamp(1);
  readonly #dry = new LinearRamp(0);
  /** Whether the dry signal is being recorded in the delay line. */
  #recordsDry = true;
  /** Whether the current block is still to be mixed. */
  #isPending = false;

  constructor(channels: number, blockFrames: number) {
    this.#channels = channels;
    this.#path = new DryPath(channels, blockFrames);
  }

  /** Whether only the wet signal is audible. */
  get isWet(): boolean {
    return !this.#recordsDry;
  }

  /** Ramps to other gains over `rampFrames`. 0: at once. */
  set({ wet, dry, delay, latency }: DryWetSettings, rampFrames: number): void {
    const hasDry = wet < 1;
    const wait = this.#recordsDry ? 0 : latency;
    this.#path.delay(delay, rampFrames);
    if (!this.#recordsDry && hasDry) this.#path.clear();
    this.#wet.set(wet, rampFrames, wait);
    this.#dry.set(dry, rampFrames, wait);
    this.#recordsDry ||= hasDry;
  }

  /** Clears the delay line and ends all ramps. */
  restart(): void {
    this.#wet.finish();
    this.#dry.finish();
    this.#path.clear();
    this.#recordsDry = true;
  }

  /** Stores the input of the effects, a planar block. */
  pushDry(samples: Float32Array, frames: number): void {
    this.#wet.advance(frames);
    this.#dry.advance(frames);
    this.#recordsDry = !this.#wet.isConstantAt(1) || !this.#dry.isConstantAt(0);
    this.#isPending = this.#recordsDry;
    if (this.#isPending) this.#path.push(samples, frames);
  }

  /** Mixes the stored input with the effects' output, once per block. */
  mixWet(samples: Float32Array, frames: number): void {
    if (!this.#isPending) return;
    this.#isPending = false;
    const { delayed } = this.#path;
    const wet = this.#wet;
    const dry = this.#dry;
    for (let c = 0; c < this.#channels; c++) {
      for (let i = 0, at = c * frames; i < frames; i++, at++) {
        samples[at] = samples[at] * (wet.level + wet.step * i) + delayed[at] * (dry.level + dry.step * i);
      }
    }
  }
}
