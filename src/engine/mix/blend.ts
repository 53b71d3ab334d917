import { DryPath } from './dry-path';
import { Glide } from './glide';

interface BlendSettings {
  /** Gains of what comes out of the effects, and of what went in. */
  wet: number;
  dry: number;
  /** Frames by which these effects are late, and by which all of the chain is. */
  late: number;
  latency: number;
}

/** Mixes what comes out of effects with what went in, as late as they are. */
export class Blend {
  readonly #channels: number;
  readonly #path: DryPath;
  readonly #wet = new Glide(1);
  readonly #dry = new Glide(0);
  /** Whether the dry path has been kept since it last began. */
  #keepsDry = true;
  /** Whether the piece at hand is still to be mixed. */
  #open = false;

  constructor(channels: number, blockFrames: number) {
    this.#channels = channels;
    this.#path = new DryPath(channels, blockFrames);
  }

  /** Whether only the effects are heard. */
  get rests(): boolean {
    return !this.#keepsDry;
  }

  /** Moves to other gains in so many frames, or at once for none. */
  set({ wet, dry, late, latency }: BlendSettings, glide: number): void {
    const blends = wet < 1;
    const wait = this.#keepsDry ? 0 : latency;
    this.#path.delay(late, glide);
    if (!this.#keepsDry && blends) this.#path.clear();
    this.#wet.set(wet, glide, wait);
    this.#dry.set(dry, glide, wait);
    this.#keepsDry ||= blends;
  }

  /** Starts over from silence, with the gains where they were set. */
  restart(): void {
    this.#wet.arrive();
    this.#dry.arrive();
    this.#path.clear();
    this.#keepsDry = true;
  }

  /** Takes in what goes into the effects, channel after channel. */
  begin(samples: Float32Array, frames: number): void {
    this.#wet.move(frames);
    this.#dry.move(frames);
    this.#keepsDry = !this.#wet.restsAt(1) || !this.#dry.restsAt(0);
    this.#open = this.#keepsDry;
    if (this.#open) this.#path.take(samples, frames);
  }

  /** Mixes it with what has come out, unless that is done. */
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
