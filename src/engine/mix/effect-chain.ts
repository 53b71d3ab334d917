import type { ChainEntry } from './chain';
import { DryWetMixer } from './dry-wet-mixer';
import type { EffectHost } from './effect-host';
import { EffectSlot } from './effect-slot';
import type { ChainHost } from './graph';
import type { RunningEffect } from './running-effect';
import { peakOf } from './signal';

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
  #wetCount = 0;
  readonly #dryWet: DryWetMixer;
  #rampFrames = 0;
  /** Whether effects are still to be started, moved or removed. */
  #hasPendingChanges = false;
  /** The fast path: the plain list of effects while nothing is mixed or ramped. Null: not available. */
  #fastPath: readonly RunningEffect[] | null = null;
  #isInPreRoll = false;
  /** Entries whose effect the module lacks. */
  readonly #unsupported = new WeakSet<ChainEntry>();

  constructor(host: EffectHost, channels: number) {
    this.#host = host;
    this.#channels = channels;
    this.#dryWet = new DryWetMixer(channels, host.blockFrames);
  }

  get empty(): boolean {
    return this.#slots.length === 0 && !this.#hasPendingChanges;
  }

  /** The latency in frames, which bypass does not change. */
  get latency(): number {
    return this.#latencyOf(() => true);
  }

  /** Whether any slot is ramping. Ramps only advance in `process`. */
  get isRamping(): boolean {
    if (this.#fastPath) return false;
    for (const slot of this.#slots) if (slot.isRamping) return true;
    return false;
  }

  /** Whether a pre-roll is still to come or to end. Silence doesn't interrupt it, but the first sound cancels it. */
  get isInPreRoll(): boolean {
    return this.#isInPreRoll;
  }

  /** Changes effects and settings, with ramps of `rampFrames`. 0: at once. */
  set({ fx = [], fxMix = 1, fxWet = 0, fxDry = 1 }: ChainHost, rampFrames = 0): void {
    this.#fastPath = null;
    const matchesChannels = ({ channels }: ChainEntry) => (channels === 6 ? 6 : 2) === this.#channels;
    const hasDry = fxMix < 1 && fxWet > 0;
    this.#entries = fx.filter(matchesChannels);
    this.#wetCount = hasDry ? fx.slice(0, fxWet).filter(matchesChannels).length : this.#entries.length;
    this.#rampFrames = rampFrames;
    if (rampFrames > 0) this.#fadeSlots();
    else this.#replaceSlots();
    const wet = hasDry ? Math.max(0, fxMix) : 1;
    const delay = this.#latencyOf(({ isInWetPath }) => isInWetPath);
    this.#dryWet.set({ wet, dry: (1 - wet) * fxDry, delay, latency: this.latency }, rampFrames);
  }

  /** Clears all state and ends all ramps. */
  restart(): void {
    this.#fastPath = null;
    this.#rampFrames = 0;
    this.#isInPreRoll = false;
    this.#replaceSlots();
    for (const slot of this.#slots) slot.restart();
    this.#dryWet.restart();
  }

  /** Continues pending changes. Returns whether more remain. */
  continueChanges(): boolean {
    if (!this.#hasPendingChanges) return false;
    this.#fastPath = null;
    for (const slot of this.#slots) if (slot.hasFadedOut) this.#host.stop(slot.effect);
    this.#slots = this.#slots.filter((slot) => !slot.hasFadedOut);
    this.#fadeSlots();
    return this.#hasPendingChanges;
  }

  free(): void {
    for (const { effect } of this.#slots) this.#host.stop(effect);
    this.#slots = [];
    this.#fastPath = null;
  }

  /**
   * Processes a signal in place, at most the host's `blockFrames` at a time. `preRoll`: the signal is pre-roll, and its
   * output is muted. Effects with a long tail skip it, or audio that was cut off before a clip would echo in the clip.
   */
  process(signal: readonly Float64Array[], frames: number, preRoll = false): void {
    if (this.#slots.length === 0) return;
    if (this.#isInPreRoll && !preRoll) {
      if (signal.every((channel) => peakOf(channel, frames, 1, 0) === 0)) return;
      this.restart();
    }
    const { signalBuffers } = this.#host;
    if (!preRoll && this.#fastPath && signalBuffers.process(this.#fastPath[0].handle, signal, frames)) {
      for (const effect of this.#fastPath) effect.hasRun = true;
      return;
    }
    signalBuffers.toEffects(signal, frames);
    if (preRoll) this.preRollSamples(frames);
    else this.processSamples(frames);
    signalBuffers.fromEffects(signal, frames);
  }

  /** Processes a pre-roll that is already in the host's `samples`. */
  preRollSamples(frames: number): void {
    let earlierLatency = 0;
    for (const slot of this.#slots) {
      slot.processPreRoll(this.#host, frames, earlierLatency);
      earlierLatency += slot.latency;
    }
    if (!this.#isSteady()) this.#fastPath = null;
  }

  /** Begins a pre-roll that is no part of the sound. */
  beginPreRoll(): void {
    this.#isInPreRoll = true;
  }

  /** Resets the effects that don't need the pre-roll, before silence: others would follow their tails. */
  pausePreRoll(): void {
    for (const slot of this.#slots) if (!slot.needsPreRoll) slot.restart();
  }

  /** Ends a pre-roll after silence. */
  endPreRoll(): void {
    this.pausePreRoll();
    this.#isInPreRoll = false;
  }

  /** Processes the host's planar `samples` in place. */
  processSamples(frames: number): void {
    if (this.#fastPath) {
      for (const effect of this.#fastPath) effect.process(frames);
      return;
    }
    this.#dryWet.pushDry(this.#host.samples, frames);
    for (const slot of this.#slots) {
      if (!slot.isInWetPath) this.#dryWet.mixWet(this.#host.samples, frames);
      slot.process(this.#host, frames);
    }
    this.#dryWet.mixWet(this.#host.samples, frames);
    if (this.#isSteady()) this.#fastPath = this.#link();
  }

  #link(): RunningEffect[] {
    const effects = this.#slots.map(({ effect }) => effect);
    effects.forEach((effect, index) => effect.linkTo(effects[index + 1]));
    return effects;
  }

  #isSteady(): boolean {
    if (!this.#dryWet.isWet) return false;
    for (const slot of this.#slots) if (!slot.isSteady) return false;
    return true;
  }

  /** Replaces the slots at once: one for each entry. */
  #replaceSlots(): void {
    const before = new Map(this.#slots.map((slot) => [slot.effect.key, slot]));
    this.#slots = this.#entries.flatMap((entry, index) => {
      const known = before.get(entry.key);
      const slot = known?.effect.kind === entry.kind ? known : this.#start(entry);
      if (!slot) return [];
      if (slot === known) before.delete(entry.key);
      slot.set(entry, 0);
      slot.isInWetPath = index < this.#wetCount;
      return [slot];
    });
    for (const { effect } of before.values()) this.#host.stop(effect);
    this.#hasPendingChanges = false;
  }

  /**
   * Fades removed effects out and new ones in. To move an effect, it is removed first. Only one is started per call,
   * since that can take a good part of a block.
   */
  #fadeSlots(): void {
    let position = 0;
    let mayStart = true;
    this.#hasPendingChanges = false;
    const kept = new Set<EffectSlot>();
    for (const [index, entry] of this.#entries.entries()) {
      const at = this.#slots.findIndex(
        ({ effect }) => effect.key === entry.key && effect.kind === entry.kind,
      );
      if (at >= 0 && at < position) {
        this.#hasPendingChanges = true;
        continue;
      }
      let slot = at >= 0 ? this.#slots[at] : null;
      if (slot) {
        slot.set(entry, this.#rampFrames);
        position = at;
      } else {
        if (!mayStart) this.#hasPendingChanges = true;
        slot = mayStart ? this.#start(entry) : null;
        if (!slot) continue;
        mayStart = false;
        slot.fadeIn(this.#rampFrames);
        this.#slots.splice(position, 0, slot);
      }
      slot.isInWetPath = index < this.#wetCount;
      kept.add(slot);
      position++;
    }
    for (const slot of this.#slots) {
      if (kept.has(slot)) continue;
      slot.fadeOut(this.#rampFrames);
      this.#hasPendingChanges = true;
    }
  }

  #start(entry: ChainEntry): EffectSlot | null {
    if (this.#unsupported.has(entry)) return null;
    const effect = this.#host.start(entry, this.#channels);
    if (effect) return new EffectSlot(effect, entry, this.#channels, this.#host.blockFrames);
    this.#unsupported.add(entry);
    return null;
  }

  #latencyOf(isIncluded: (slot: EffectSlot) => boolean): number {
    let latency = 0;
    for (const slot of this.#slots) if (!slot.isFadingOut && isIncluded(slot)) latency += slot.latency;
    return latency;
  }
}
