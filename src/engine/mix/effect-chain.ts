import { Blend } from './blend';
import type { ChainEntry } from './chain';
import type { EffectHost } from './effect-host';
import { EffectSlot } from './effect-slot';
import type { ChainHost } from './graph';
import type { RunningEffect } from './running-effect';

/**
 * An effect chain for 2 or 6 channels. Its first effects can have a common dry/wet mix, which the others process.
 * Effects are inserted, moved and removed with fades while the rest keeps playing.
 */
export class EffectChain {
  readonly #host: EffectHost;
  readonly #channels: number;
  #entries: readonly ChainEntry[] = [];
  #slots: EffectSlot[] = [];
  /** The number of effects in the wet path. */
  #inBlend = 0;
  readonly #blend: Blend;
  #glide = 0;
  /** Whether effects are still to be started, moved or removed. */
  #unsettled = false;
  /** The fast path: the plain list of effects while nothing is mixed or ramped. Null: not available. */
  #still: readonly RunningEffect[] | null = null;
  /** Entries whose effect the module lacks. */
  readonly #refused = new WeakSet<ChainEntry>();

  constructor(host: EffectHost, channels: number) {
    this.#host = host;
    this.#channels = channels;
    this.#blend = new Blend(channels, host.blockFrames);
  }

  get empty(): boolean {
    return this.#slots.length === 0 && !this.#unsettled;
  }

  /** The latency in frames, which bypass does not change. */
  get latency(): number {
    return this.#latencyOf(() => true);
  }

  /** Whether any slot is ramping. Ramps only advance in `process`. */
  get changing(): boolean {
    if (this.#still) return false;
    for (const slot of this.#slots) if (slot.changing) return true;
    return false;
  }

  /** Changes effects and settings, with ramps of `glide` frames. 0: at once. */
  set({ fx = [], fxMix = 1, fxWet = 0, fxDry = 1 }: ChainHost, glide = 0): void {
    this.#still = null;
    const fits = ({ channels }: ChainEntry) => (channels === 6 ? 6 : 2) === this.#channels;
    const blends = fxMix < 1 && fxWet > 0;
    this.#entries = fx.filter(fits);
    this.#inBlend = blends ? fx.slice(0, fxWet).filter(fits).length : this.#entries.length;
    this.#glide = glide;
    if (glide > 0) this.#rearrange();
    else this.#arrange();
    const wet = blends ? Math.max(0, fxMix) : 1;
    const late = this.#latencyOf(({ inBlend }) => inBlend);
    this.#blend.set({ wet, dry: (1 - wet) * fxDry, late, latency: this.latency }, glide);
  }

  /** Clears all state and ends all ramps. */
  restart(): void {
    this.#still = null;
    this.#glide = 0;
    this.#arrange();
    for (const slot of this.#slots) slot.restart();
    this.#blend.restart();
  }

  /** Continues pending changes. Returns whether more remain. */
  settle(): boolean {
    if (!this.#unsettled) return false;
    this.#still = null;
    for (const slot of this.#slots) if (slot.gone) this.#host.stop(slot.effect);
    this.#slots = this.#slots.filter((slot) => !slot.gone);
    this.#rearrange();
    return this.#unsettled;
  }

  free(): void {
    for (const { effect } of this.#slots) this.#host.stop(effect);
    this.#slots = [];
    this.#still = null;
  }

  /**
   * Processes a signal in place, at most the host's `blockFrames` at a time. Effects with a long tail skip a pre-roll
   * (`runIn`), whose output is muted: removed sound would echo in what follows.
   */
  process(signal: readonly Float64Array[], frames: number, runIn = false): void {
    if (this.#slots.length === 0) return;
    if (!runIn && this.#still && this.#host.room.pass(this.#still[0].handle, signal, frames)) {
      for (const effect of this.#still) effect.hasRun = true;
      return;
    }
    this.#host.room.toEffects(signal, frames);
    if (runIn) this.runInSamples(frames);
    else this.processSamples(frames);
    this.#host.room.fromEffects(signal, frames);
  }

  /** Processes a pre-roll that is already in the host's `samples`. */
  runInSamples(frames: number): void {
    let late = 0;
    for (const slot of this.#slots) {
      slot.runIn(this.#host, frames, late);
      late += slot.latency;
    }
    if (!this.#isStill()) this.#still = null;
  }

  /** Processes the host's `samples` in place, channel after channel. */
  processSamples(frames: number): void {
    if (this.#still) {
      for (const effect of this.#still) effect.process(frames);
      return;
    }
    this.#blend.begin(this.#host.samples, frames);
    for (const slot of this.#slots) {
      if (!slot.inBlend) this.#blend.end(this.#host.samples, frames);
      slot.process(this.#host, frames);
    }
    this.#blend.end(this.#host.samples, frames);
    if (this.#isStill()) this.#still = this.#link();
  }

  #link(): RunningEffect[] {
    const effects = this.#slots.map(({ effect }) => effect);
    effects.forEach((effect, index) => effect.linkTo(effects[index + 1]));
    return effects;
  }

  #isStill(): boolean {
    if (!this.#blend.rests) return false;
    for (const slot of this.#slots) if (!slot.still) return false;
    return true;
  }

  /** Replaces the slots at once: one for each entry. */
  #arrange(): void {
    const before = new Map(this.#slots.map((slot) => [slot.effect.key, slot]));
    this.#slots = this.#entries.flatMap((entry, index) => {
      const known = before.get(entry.key);
      const slot = known?.effect.kind === entry.kind ? known : this.#start(entry);
      if (!slot) return [];
      if (slot === known) before.delete(entry.key);
      slot.set(entry, 0);
      slot.inBlend = index < this.#inBlend;
      return [slot];
    });
    for (const { effect } of before.values()) this.#host.stop(effect);
    this.#unsettled = false;
  }

  /**
   * Fades removed effects out and new ones in. To move an effect, it is removed first. Only one is started per call,
   * since that can take a good part of a block.
   */
  #rearrange(): void {
    let place = 0;
    let mayStart = true;
    this.#unsettled = false;
    const wanted = new Set<EffectSlot>();
    for (const [index, entry] of this.#entries.entries()) {
      const at = this.#slots.findIndex(
        ({ effect }) => effect.key === entry.key && effect.kind === entry.kind,
      );
      if (at >= 0 && at < place) {
        this.#unsettled = true;
        continue;
      }
      let slot = at >= 0 ? this.#slots[at] : null;
      if (slot) {
        slot.set(entry, this.#glide);
        place = at;
      } else {
        if (!mayStart) this.#unsettled = true;
        slot = mayStart ? this.#start(entry) : null;
        if (!slot) continue;
        mayStart = false;
        slot.enter(this.#glide);
        this.#slots.splice(place, 0, slot);
      }
      slot.inBlend = index < this.#inBlend;
      wanted.add(slot);
      place++;
    }
    for (const slot of this.#slots) {
      if (wanted.has(slot)) continue;
      slot.leave(this.#glide);
      this.#unsettled = true;
    }
  }

  #start(entry: ChainEntry): EffectSlot | null {
    if (this.#refused.has(entry)) return null;
    const effect = this.#host.start(entry, this.#channels);
    if (effect) return new EffectSlot(effect, entry, this.#channels, this.#host.blockFrames);
    this.#refused.add(entry);
    return null;
  }

  #latencyOf(counts: (slot: EffectSlot) => boolean): number {
    let latency = 0;
    for (const slot of this.#slots) if (!slot.leaving && counts(slot)) latency += slot.latency;
    return latency;
  }
}
