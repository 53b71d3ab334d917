import { type ChainEntry, type ChannelRoute, sameRoute } from './chain';
import { DryPath } from './dry-path';
import type { EffectHost } from './effect-host';
import { Glide } from './glide';
import type { RunningEffect } from './running-effect';

/** A scratch buffer for the wet signal, shared by all slots. */
let wet = new Float32Array(0);

/**
 * A slot of an effect chain, with bypass, dry/wet mix and routing. All changes are ramped, also when an effect is
 * inserted or removed. The dry signal is delayed by the effect's latency.
 */
export class EffectSlot {
  readonly effect: RunningEffect;
  /** The latency in frames, which bypass does not change. */
  latency = 0;
  /** Whether it is in the wet path of the chain's dry/wet mix. */
  inBlend = false;
  #entry: ChainEntry;
  #route: ChannelRoute | undefined;
  readonly #channels: number;
  readonly #dry: DryPath;
  /** Whether the dry path and the effect are processed at present. Each is skipped while it can't be heard. */
  #keepsDry = true;
  #runs = true;
  /** Fades in the input of an effect that starts. A delay would repeat an abrupt beginning as a click. */
  readonly #input = new Glide(1);
  /** The dry/wet mix, 1 for wet. */
  readonly #share = new Glide(0);
  /** Fades the slot in and out. At 0 its input passes unchanged, without latency. */
  readonly #presence = new Glide(0);
  #glide = 0;

  constructor(effect: RunningEffect, entry: ChainEntry, channels: number, blockFrames: number) {
    this.effect = effect;
    this.#entry = entry;
    this.#route = entry.route;
    this.#channels = channels;
    this.#dry = new DryPath(channels, blockFrames);
    if (wet.length < channels * blockFrames) wet = new Float32Array(channels * blockFrames);
  }

  get leaving(): boolean {
    return this.#presence.target === 0;
  }

  /** Whether it has faded out and can be removed. */
  get gone(): boolean {
    return this.#presence.target === 0 && this.#presence.restsAt(0);
  }

  /** Whether only the effect is heard, without any ramp or routing. */
  get still(): boolean {
    return this.#share.restsAt(1) && this.#presence.restsAt(1) && this.#input.restsAt(1) && !this.#route;
  }

  /** Whether it is ramping. Ramps only advance in `process`. */
  get changing(): boolean {
    return this.#presence.moving || this.#share.moving;
  }

  /** Whether the latest routing is in effect. */
  get #isRouted(): boolean {
    const { route } = this.#entry;
    return route === this.#route || sameRoute(route, this.#route);
  }

  /** Fades the slot in over `glide` frames, once its output is valid. 0: at once. */
  enter(glide: number): void {
    this.#fadeInput(glide);
    this.#presence.set(1, glide, this.effect.latency + glide);
    this.set(this.#entry, glide);
    this.#share.arrive();
  }

  leave(glide: number): void {
    this.#presence.set(0, glide);
  }

  set(entry: ChainEntry, glide: number): void {
    this.#entry = entry;
    this.#glide = glide;
    this.effect.tell(entry);
    this.latency = this.effect.latency;
    this.#dry.delay(this.latency, glide);
    this.#presence.set(1, glide);
    if (glide === 0) this.#route = entry.route;
    this.#aim();
  }

  /** Clears its state and ends all ramps. */
  restart(): void {
    this.effect.reset();
    this.#dry.clear();
    this.#keepsDry = true;
    this.#runs = true;
    this.#route = this.#entry.route;
    this.#glide = 0;
    this.#aim();
    this.#input.arrive();
    this.#share.arrive();
    this.#presence.arrive();
  }

  /** Processes the effects' block in place, channel after channel. */
  process(host: EffectHost, frames: number): void {
    const share = this.#share;
    const presence = this.#presence;
    share.move(frames);
    presence.move(frames);
    if (this.still) {
      this.#keepsDry = false;
      this.effect.process(frames);
      return;
    }
    if (share.restsAt(0) && !this.#isRouted) {
      this.#route = this.#entry.route;
      // The effect still holds sound from the old routing.
      this.#aim(this.latency);
    }
    if (!this.#runs && this.latency === 0 && share.restsAt(0)) return;
    this.#dry.take(host.samples, frames);
    this.#runs = Boolean(this.#entry.shadow) || !share.restsAt(0);
    if (this.#runs) {
      if (this.#route) copyRouted(this.#route.in, this.#dry.early, host.samples, frames);
      this.#input.move(frames);
      if (!this.#input.restsAt(1)) this.#scaleInput(host.samples, frames);
      this.effect.process(frames);
    }
    this.#blend(host.samples, frames);
  }

  /**
   * Processes a pre-roll, unless the effect has a long tail. Such an effect starts with the clip, where the effects
   * before it still output pre-roll for `late` frames: its input fades in over these.
   */
  runIn(host: EffectHost, frames: number, late: number): void {
    if (!this.effect.rings) this.process(host, frames);
    else if (late > 0) this.#fadeInput(late);
  }

  #fadeInput(glide: number): void {
    this.#input.set(0);
    this.#input.set(1, glide);
  }

  #scaleInput(samples: Float32Array, frames: number): void {
    const { level, step } = this.#input;
    for (let c = 0; c < this.#channels; c++) {
      for (let i = 0, at = c * frames; i < frames; i++, at++) samples[at] *= level + step * i;
    }
  }

  #blend(samples: Float32Array, frames: number): void {
    const { early, late } = this.#dry;
    const share = this.#share;
    const presence = this.#presence;
    for (let i = 0; i < this.#channels * frames; i++) wet[i] = samples[i];
    for (let c = 0; c < this.#channels; c++) {
      const from = this.#route ? this.#route.out[c] : c;
      const heard = from >= 0 && from < this.#channels;
      for (let i = 0, at = c * frames; i < frames; i++, at++) {
        let sample = late[at];
        if (heard) sample += (wet[from * frames + i] - sample) * (share.level + share.step * i);
        samples[at] = early[at] + (sample - early[at]) * (presence.level + presence.step * i);
      }
    }
  }

  /** Ramps to the mix of the entry. To change its routing, the effect is faded out first. */
  #aim(wait = 0): void {
    const { enabled, mix = 1 } = this.#entry;
    const target = enabled && this.#isRouted ? Math.min(1, Math.max(0, mix)) : 0;
    if (target !== this.#share.target) {
      this.#share.set(target, this.#glide, Math.max(wait, this.#complete()));
    }
  }

  /** Resumes the effect and the dry path. Returns the number of frames until their output is valid. */
  #complete(): number {
    let wait = 0;
    if (!this.#keepsDry) {
      this.#dry.clear();
      wait = this.latency;
    }
    if (!this.#runs) {
      this.effect.reset();
      this.#fadeInput(this.#glide);
      wait = this.latency + this.#glide;
    }
    this.#runs = true;
    this.#keepsDry = true;
    return wait;
  }
}

/** Copies the channels in `route` to the effect's two inputs. -1 gives silence. */
function copyRouted(route: readonly number[], from: Float32Array, to: Float32Array, frames: number): void {
  for (let c = 0; c < 2; c++) {
    const heard = route[c] === 0 || route[c] === 1;
    for (let i = 0; i < frames; i++) to[c * frames + i] = heard ? from[route[c] * frames + i] : 0;
  }
}
