import { EffectChain } from './effect-chain';
import type { EffectHost } from './effect-host';
import type { ChainHost } from './graph';
import { makeBuffers } from './sum';

/** What effects do, whatever they run on. */
export type MixEffects = Pick<
  EffectChain,
  'empty' | 'latency' | 'set' | 'restart' | 'settle' | 'free' | 'process'
>;

const [copy] = makeBuffers(1);

/** The effects of a track or of the whole mix. */
export function makeMixEffects(host: EffectHost, channels: number): MixEffects {
  return channels === 6 ? new SurroundChain(host) : new EffectChain(host, channels);
}

/**
 * The effects of a clip on a track of six channels. They work in stereo, so the front pair, the centre, the LFE and the
 * surrounds have a chain each, as when the effects are applied to a file.
 */
export class SurroundEffects implements MixEffects {
  readonly #front: EffectChain;
  readonly #centre: EffectChain;
  readonly #lfe: EffectChain;
  readonly #surrounds: EffectChain;
  readonly #chains: readonly EffectChain[];

  constructor(host: EffectHost) {
    const make = () => new EffectChain(host, 2);
    // Of those that tell how they work under one key, the last one is shown.
    this.#chains = [
      (this.#surrounds = make()),
      (this.#lfe = make()),
      (this.#centre = make()),
      (this.#front = make()),
    ];
  }

  get empty(): boolean {
    return this.#front.empty;
  }

  get latency(): number {
    return this.#front.latency;
  }

  set(settings: ChainHost, glide = 0): void {
    for (const chain of this.#chains) chain.set(settings, glide);
  }

  restart(): void {
    for (const chain of this.#chains) chain.restart();
  }

  settle(): boolean {
    return this.#chains.filter((chain) => chain.settle()).length > 0;
  }

  free(): void {
    for (const chain of this.#chains) chain.free();
  }

  process(signal: readonly Float64Array[], frames: number): void {
    if (this.empty) return;
    const [left, right, centre, lfe, leftSurround, rightSurround] = signal;
    this.#front.process([left, right], frames);
    processMono(this.#centre, centre, frames);
    processMono(this.#lfe, lfe, frames);
    this.#surrounds.process([leftSurround, rightSurround], frames);
  }
}

/**
 * The effects of a 5.1 track or mix. Few know six channels. The others work in stereo, before the first of those or after
 * it.
 */
class SurroundChain implements MixEffects {
  readonly #before: SurroundEffects;
  readonly #six: EffectChain;
  readonly #after: SurroundEffects;
  readonly #chains: readonly MixEffects[];

  constructor(host: EffectHost) {
    this.#chains = [
      (this.#before = new SurroundEffects(host)),
      (this.#six = new EffectChain(host, 6)),
      (this.#after = new SurroundEffects(host)),
    ];
  }

  get empty(): boolean {
    return this.#chains.every(({ empty }) => empty);
  }

  get latency(): number {
    return this.#chains.reduce((sum, { latency }) => sum + latency, 0);
  }

  set({ fx = [], fxMix, fxWet = 0, fxDry }: ChainHost, glide = 0): void {
    const first = fx.findIndex(({ channels }) => channels === 6);
    const split = first < 0 ? fx.length : first;
    const rest = { fx: fx.slice(split), fxMix, fxWet: Math.max(0, fxWet - split) };
    this.#before.set({ fx: fx.slice(0, split), fxMix, fxWet: Math.min(fxWet, split), fxDry }, glide);
    this.#six.set(rest, glide);
    this.#after.set(rest, glide);
  }

  restart(): void {
    for (const chain of this.#chains) chain.restart();
  }

  settle(): boolean {
    return this.#chains.filter((chain) => chain.settle()).length > 0;
  }

  free(): void {
    for (const chain of this.#chains) chain.free();
  }

  process(signal: readonly Float64Array[], frames: number): void {
    for (const chain of this.#chains) chain.process(signal, frames);
  }
}

/** A single channel feeds both sides, and comes back as their mean. */
function processMono(chain: EffectChain, channel: Float64Array, frames: number): void {
  for (let i = 0; i < frames; i++) copy[i] = channel[i];
  chain.process([channel, copy], frames);
  for (let i = 0; i < frames; i++) channel[i] = (channel[i] + copy[i]) / 2;
}
