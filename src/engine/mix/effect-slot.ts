import { type ChainEntry, type ChannelRoute, sameRoute } from './chain';
import { DryPath } from './dry-path';
import type { EffectHost } from './effect-host';
import { Glide } from './glide';
import type { RunningEffect } from './running-effect';

/** Room for what an effect makes, until it is blended. All slots share it. */
let wet = new Float32Array(0);

/**
 * An effect's place in a chain. All that changes about it glides: its mix, being on or off, its route, and its coming
 * and going. What it leaves of its input is as late as what it makes.
 */
export class EffectSlot {
  readonly effect: RunningEffect;
  /** Frames by which the output lags behind the input, whether the effect is on or off. */
  latency = 0;
  /** Whether the chain blends it with its own input. */
  inBlend = false;
  #entry: ChainEntry;
  #route: ChannelRoute | undefined;
  readonly #channels: number;
  readonly #dry: DryPath;
  /** Whether the dry path has been kept, and the effect run, since they last began. */
  #keepsDry = true;
  #runs = true;
  /** What an effect that starts hears fades in: a delay would repeat the beginning as a click. */
  readonly #input = new Glide(1);
  /** How much of the output is the effect's. */
  readonly #share = new Glide(0);
  /** How much of the slot is there: the rest is its input as it comes. */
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

  /** Whether it has left. */
  get gone(): boolean {
    return this.#presence.target === 0 && this.#presence.restsAt(0);
  }

  /** Whether the effect is all that is heard, and stays so until something else is set. */
  get still(): boolean {
    return this.#share.restsAt(1) && this.#presence.restsAt(1) && this.#input.restsAt(1) && !this.#route;
  }

  /** Whether it is still on its way to what was set, which it goes only while it runs. */
  get changing(): boolean {
    return this.#presence.moving || this.#share.moving;
  }

  /** Whether it takes the route that was set last. */
  get #isRouted(): boolean {
    const { route } = this.#entry;
    return route === this.#route || sameRoute(route, this.#route);
  }

  /** Comes in over so many frames, once its output is complete, or at once for none. */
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

  /** Starts over from silence, with everything where it was set. */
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

  /** Changes the sound in the effects' block: channels that follow each other. */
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
      // The effect still has sound that came in by the old one.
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
   * Lets the effect hear what comes before its sound, unless it rings. Where the effects before it are `late`, that goes
   * on to come for as long, and must not begin with a click.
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

  /** Sets out for the mix that the entry asks for. An effect changes its route only while it is not heard. */
  #aim(wait = 0): void {
    const { enabled, mix = 1 } = this.#entry;
    const target = enabled && this.#isRouted ? Math.min(1, Math.max(0, mix)) : 0;
    if (target !== this.#share.target) {
      this.#share.set(target, this.#glide, Math.max(wait, this.#complete()));
    }
  }

  /** Sees to it that both the effect and its dry path run. Returns in how many frames their output is complete. */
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

/** The effect's two inputs from the channels named by `route`; silence where it names none. */
function copyRouted(route: readonly number[], from: Float32Array, to: Float32Array, frames: number): void {
  for (let c = 0; c < 2; c++) {
    const heard = route[c] === 0 || route[c] === 1;
    for (let i = 0; i < frames; i++) to[c * frames + i] = heard ? from[route[c] * frames + i] : 0;
  }
}
