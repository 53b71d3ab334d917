import { type ChainEntry, type ChannelRoute, sameRoute } from './chain';
import { DryPath } from './dry-path';
import type { EffectHost } from './effect-host';
import { LinearRamp } from './linear-ramp';
import type { RunningEffect } from './running-effect';

/** A scratch buffer for the wet signal, shared by all slots. */
let wetBuffer = new Float32Array(0);

/**
 * A slot of an effect chain, with bypass, dry/wet mix and routing. All changes are ramped, also when an effect is
 * inserted or removed. The dry signal is delayed by the effect's latency.
 */
export class EffectSlot {
  readonly effect: RunningEffect;
  /** The latency in frames, which bypass does not change. */
  latency = 0;
  /** Whether it is in the wet path of the chain's dry/wet mix. */
  isInWetPath = false;
  #entry: ChainEntry;
  #route: ChannelRoute | undefined;
  readonly #channels: number;
  readonly #dry: DryPath;
  /** Whether the dry path and the effect are processed at present. Each is skipped while it is inaudible. */
  #recordsDry = true;
  #isProcessing = true;
  /** Fades in the input of an effect that starts. A delay would repeat an abrupt beginning as a click. */
  readonly #input = new LinearRamp(1);
  /** The dry/wet mix, 1 for wet. */
  readonly #wet = new LinearRamp(0);
  /** Fades the slot in and out. At 0 its input passes unchanged, without latency. */
  readonly #presence = new LinearRamp(0);
  #rampFrames = 0;

  constructor(effect: RunningEffect, entry: ChainEntry, channels: number, blockFrames: number) {
    this.effect = effect;
    this.#entry = entry;
    this.#route = entry.route;
    this.#channels = channels;
    this.#dry = new DryPath(channels, blockFrames);
    if (wetBuffer.length < channels * blockFrames) wetBuffer = new Float32Array(channels * blockFrames);
  }

  get isFadingOut(): boolean {
    return this.#presence.target === 0;
  }

  /** Whether it has faded out and can be removed. */
  get hasFadedOut(): boolean {
    return this.#presence.target === 0 && this.#presence.isConstantAt(0);
  }

  /** Whether the effect needs a pre-roll to settle. */
  get needsPreRoll(): boolean {
    return this.#entry.enabled && Boolean(this.#entry.preRoll);
  }

  /** Whether the output is that of the effect alone, without any ramp or routing. */
  get isSteady(): boolean {
    return (
      this.#wet.isConstantAt(1) &&
      this.#presence.isConstantAt(1) &&
      this.#input.isConstantAt(1) &&
      !this.#route
    );
  }

  /** Whether it is ramping. Ramps only advance in `process`. */
  get isRamping(): boolean {
    return this.#presence.isRamping || this.#wet.isRamping;
  }

  /** Whether the latest routing is in effect. */
  get #isRouted(): boolean {
    const { route } = this.#entry;
    return route === this.#route || sameRoute(route, this.#route);
  }

  /** Fades the slot in over `rampFrames`, once its output is valid. 0: at once. */
  fadeIn(rampFrames: number): void {
    this.#fadeInput(rampFrames);
    this.#presence.set(1, rampFrames, this.effect.latency + rampFrames);
    this.set(this.#entry, rampFrames);
    this.#wet.finish();
  }

  fadeOut(rampFrames: number): void {
    this.#presence.set(0, rampFrames);
  }

  set(entry: ChainEntry, rampFrames: number): void {
    this.#entry = entry;
    this.#rampFrames = rampFrames;
    this.effect.update(entry);
    this.latency = this.effect.latency;
    this.#dry.delay(this.latency, rampFrames);
    this.#presence.set(1, rampFrames);
    if (rampFrames === 0) this.#route = entry.route;
    this.#rampMix();
  }

  /** Clears its state and ends all ramps. */
  restart(): void {
    this.effect.reset();
    this.#dry.clear();
    this.#recordsDry = true;
    this.#isProcessing = true;
    this.#route = this.#entry.route;
    this.#rampFrames = 0;
    this.#rampMix();
    this.#input.finish();
    this.#wet.finish();
    this.#presence.finish();
  }

  /** Processes the planar block of the effects in place. */
  process(host: EffectHost, frames: number): void {
    const wet = this.#wet;
    const presence = this.#presence;
    wet.advance(frames);
    presence.advance(frames);
    if (this.isSteady) {
      this.#recordsDry = false;
      this.effect.process(frames);
      return;
    }
    if (wet.isConstantAt(0) && !this.#isRouted) {
      this.#route = this.#entry.route;
      // The effect still holds sound from the old routing.
      this.#rampMix(this.latency);
    }
    if (!this.#isProcessing && this.latency === 0 && wet.isConstantAt(0)) return;
    this.#dry.push(host.samples, frames);
    this.#isProcessing = Boolean(this.#entry.shadow) || !wet.isConstantAt(0);
    if (this.#isProcessing) {
      if (this.#route) copyRouted(this.#route.in, this.#dry.input, host.samples, frames);
      this.#input.advance(frames);
      if (!this.#input.isConstantAt(1)) this.#scaleInput(host.samples, frames);
      this.effect.process(frames);
    }
    this.#mixDryWet(host.samples, frames);
  }

  /**
   * Processes a pre-roll, unless the effect has a long tail. Such an effect starts with the clip, where the effects
   * before it still output pre-roll for `earlierLatency` frames: its input fades in over these.
   */
  processPreRoll(host: EffectHost, frames: number, earlierLatency: number): void {
    if (!this.effect.hasLongTail) this.process(host, frames);
    else if (earlierLatency > 0) this.#fadeInput(earlierLatency);
  }

  #fadeInput(rampFrames: number): void {
    this.#input.set(0);
    this.#input.set(1, rampFrames);
  }

  #scaleInput(samples: Float32Array, frames: number): void {
    const { level, step } = this.#input;
    for (let c = 0; c < this.#channels; c++) {
      for (let i = 0, at = c * frames; i < frames; i++, at++) samples[at] *= level + step * i;
    }
  }

  #mixDryWet(samples: Float32Array, frames: number): void {
    const { input: undelayed, delayed } = this.#dry;
    const wet = this.#wet;
    const presence = this.#presence;
    for (let i = 0; i < this.#channels * frames; i++) wetBuffer[i] = samples[i];
    for (let c = 0; c < this.#channels; c++) {
      const from = this.#route ? this.#route.out[c] : c;
      const hasOutput = from >= 0 && from < this.#channels;
      for (let i = 0, at = c * frames; i < frames; i++, at++) {
        let sample = delayed[at];
        if (hasOutput) sample += (wetBuffer[from * frames + i] - sample) * (wet.level + wet.step * i);
        samples[at] = undelayed[at] + (sample - undelayed[at]) * (presence.level + presence.step * i);
      }
    }
  }

  /** Ramps to the mix of the entry. To change its routing, the effect is faded out first. */
  #rampMix(wait = 0): void {
    const { enabled, mix = 1 } = this.#entry;
    const target = enabled && this.#isRouted ? Math.min(1, Math.max(0, mix)) : 0;
    if (target !== this.#wet.target) {
      this.#wet.set(target, this.#rampFrames, Math.max(wait, this.#resume()));
    }
  }

  /** Resumes the effect and the dry path. Returns the number of frames until their output is valid. */
  #resume(): number {
    let wait = 0;
    if (!this.#recordsDry) {
      this.#dry.clear();
      wait = this.latency;
    }
    if (!this.#isProcessing) {
      this.effect.reset();
      this.#fadeInput(this.#rampFrames);
      wait = this.latency + this.#rampFrames;
    }
    this.#isProcessing = true;
    this.#recordsDry = true;
    return wait;
  }
}

/** Copies the channels in `route` to the effect's two inputs. -1 gives silence. */
function copyRouted(route: readonly number[], from: Float32Array, to: Float32Array, frames: number): void {
  for (let c = 0; c < 2; c++) {
    const hasInput = route[c] === 0 || route[c] === 1;
    for (let i = 0; i < frames; i++) to[c * frames + i] = hasInput ? from[route[c] * frames + i] : 0;
  }
}
