import { Fader } from './fader';
import { LinearRamp } from './linear-ramp';
import type { PackedMaster } from './packed-graph';
import { applyGain, narrowStereo } from './signal';
import { Sum } from './sum';
import { type MixEffects, makeMixEffects } from './surround-effects';
import type { MixContext } from './track-mixer';

/** The master channel: its effects, its fader and the switch for mono. */
export class MasterMixer {
  readonly input: Sum;
  /** Null: effects are left out. */
  readonly effects: MixEffects | null;
  readonly #fader: Fader;
  readonly #mono = new LinearRamp(0);

  constructor(channels: number, { effects, history }: MixContext) {
    this.input = new Sum(channels, effects?.signalBuffers);
    this.input.order = Number.POSITIVE_INFINITY;
    this.effects = effects && makeMixEffects(effects, channels);
    this.#fader = new Fader(history);
  }

  set(master: PackedMaster, rampFrames: number): void {
    const { gain = 1, invert, volumeEnv, mono } = master;
    this.effects?.set(master, rampFrames);
    const signed = invert ? -gain : gain;
    this.#fader.set({ gain: signed, pan: 0, volumeEnv, panEnv: undefined, panLaw: undefined }, rampFrames);
    this.#mono.set(mono && this.input.channels.length === 2 ? 1 : 0, rampFrames);
  }

  free(): void {
    this.effects?.free();
  }

  restart(): void {
    this.effects?.restart();
    this.#fader.finish();
    this.#mono.finish();
  }

  /** Continues pending changes. Returns whether more remain. */
  continueChanges(): boolean {
    return this.effects?.continueChanges() ?? false;
  }

  /** Aligns all inputs to the slowest one. Returns the latency of the whole mix. */
  compensateLatency(): number {
    this.input.latency = this.input.minLatency;
    this.#fader.latency = this.input.latency + (this.effects?.latency ?? 0);
    return this.#fader.latency;
  }

  /** Processes the sum of all tracks in `input`. */
  render(frame: number, frames: number): void {
    const { channels } = this.input;
    this.input.hasInput = true;
    this.effects?.process(channels, frames);
    this.#fader.moveTo(frame, frames);
    for (const channel of channels) applyGain(channel, frames, this.#fader.left, this.#fader.leftStep);
    this.#mono.advance(frames);
    if (!this.#mono.isConstantAt(0)) {
      narrowStereo(channels[0], channels[1], frames, this.#mono.level, this.#mono.step);
    }
  }
}
