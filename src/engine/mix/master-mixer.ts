import { Fader } from './fader';
import { Glide } from './glide';
import type { PackedMaster } from './packed-graph';
import { foldRamped, scaleRamped } from './signal';
import { Sum } from './sum';
import { type MixEffects, makeMixEffects } from './surround-effects';
import type { MixSetting } from './track-mixer';

/** The master channel: its effects, its fader and the switch for mono. */
export class MasterMixer {
  readonly input: Sum;
  readonly #effects: MixEffects | null;
  readonly #fader: Fader;
  readonly #mono = new Glide(0);

  constructor(channels: number, { effects, trail }: MixSetting) {
    this.input = new Sum(channels, effects?.room);
    this.input.place = Number.POSITIVE_INFINITY;
    this.#effects = effects && makeMixEffects(effects, channels);
    this.#fader = new Fader(trail);
  }

  set(master: PackedMaster, glide: number): void {
    const { gain = 1, invert, volumeEnv, mono } = master;
    this.#effects?.set(master, glide);
    const signed = invert ? -gain : gain;
    this.#fader.set({ gain: signed, pan: 0, volumeEnv, panEnv: undefined, panLaw: undefined }, glide);
    this.#mono.set(mono && this.input.channels.length === 2 ? 1 : 0, glide);
  }

  free(): void {
    this.#effects?.free();
  }

  restart(): void {
    this.#effects?.restart();
    this.#fader.arrive();
    this.#mono.arrive();
  }

  /** Continues pending changes. Returns whether more remain. */
  settle(): boolean {
    return this.#effects?.settle() ?? false;
  }

  /** Aligns all inputs to the slowest one. Returns the latency of the whole mix. */
  alignSignals(): number {
    this.input.late = this.input.earliest;
    this.#fader.late = this.input.late + (this.#effects?.latency ?? 0);
    return this.#fader.late;
  }

  /** Processes the sum of all tracks in `input`. */
  render(frame: number, frames: number): void {
    const { channels } = this.input;
    this.input.fed = true;
    this.#effects?.process(channels, frames);
    this.#fader.moveTo(frame, frames);
    for (const channel of channels) scaleRamped(channel, frames, this.#fader.left, this.#fader.leftStep);
    this.#mono.move(frames);
    if (!this.#mono.restsAt(0)) {
      foldRamped(channels[0], channels[1], frames, this.#mono.level, this.#mono.step);
    }
  }
}
