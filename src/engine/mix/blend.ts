import { DryPath } from './dry-path';
import { Glide } from './glide';

interface BlendSettings {
  /** The gains of the effects' output and input. */
  wet: number;
  dry: number;
  /** The latency of these effects, and of the whole chain, in frames. */
  late: number;
  latency: number;
}

/** The dry/wet mix of several effects. The dry signal is delayed by their latency. */
export class Blend {
  readonly #channels: number;
  readonly #path: DryPath;
  readonly #wet = new Glide(1);
  readonly #dry = new Glide(0);
  /** Whether the dry signal is being recorded in the delay line. */
  #keepsDry = true;
  /** Whether the current block is still to be mixed. */
  #open = false;

  constructor(channels: number, blockFrames: number) {
    this.#channels = channels;
    this.#path = new DryPath(channels, blockFrames);
  }

  /** Whether only the wet signal is heard. */
  get rests(): boolean {
    return !this.#keepsDry;
  }

  /** Ramps to other gains over `glide` frames. 0: at once. */
  set({ wet, dry, late, latency }: BlendSettings, glide: number): void {
    const blends = wet < 1;
    const wait = this.#keepsDry ? 0 : latency;
    this.#path.delay(late, glide);
    if (!this.#keepsDry && blends) this.#path.clear();
    this.#wet.set(wet, glide, wait);
    this.#dry.set(dry, glide, wait);
    this.#keepsDry ||= blends;
  }

  /** Clears the delay line and ends all ramps. */
  restart(): void {
    this.#wet.arrive();
    this.#dry.arrive();
    this.#path.clear();
    this.#keepsDry = true;
  }

  /** Stores the input of the effects, channel after channel. */
  begin(samples: Float32Array, frames: number): void {
    this.#wet.move(frames);
    this.#dry.move(frames);
    this.#keepsDry = !this.#wet.restsAt(1) || !this.#dry.restsAt(0);
    this.#open = this.#keepsDry;
    if (this.#open) this.#path.take(samples, frames);
  }

  /** Mixes the stored input with the effects' output, once per block. */
  end(samples: Float32Array, frames: number): void {
    if (!this.#open) return;
    this.#open = false;
    const { late } = this.#path;
    const wet = this.#wet;
    const dry = this.#dry;
    for (let c = 0; c < this.#channels; c++) {
      for (let i = 0, at = c * frames; i < frames; i++, at++) {
        samples[at] = samples[at] * (wet.level + wet.step * i) + late[at] * (dry.level + dry.step * i);
      }
    }
  }
}
