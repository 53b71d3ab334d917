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

/** Several chains that are set up, started over and freed as one. */
abstract class ChainGroup implements MixEffects {
  readonly #chains: readonly MixEffects[];

  constructor(chains: readonly MixEffects[]) {
    this.#chains = chains;
  }

  abstract get empty(): boolean;
  abstract get latency(): number;
  abstract set(settings: ChainHost, glide?: number): void;
  abstract process(signal: readonly Float64Array[], frames: number, runIn?: boolean): void;

  restart(): void {
    for (const chain of this.#chains) chain.restart();
  }

  settle(): boolean {
    return this.#chains.filter((chain) => chain.settle()).length > 0;
  }

  free(): void {
    for (const chain of this.#chains) chain.free();
  }
}

/**
 * The effects of a clip on a track of six channels. They work in stereo, so the front pair, the centre, the LFE and the
 * surrounds have a chain each, as when the effects are applied to a file.
 */
export class SurroundEffects extends ChainGroup {
  readonly #front: EffectChain;
  readonly #centre: EffectChain;
  readonly #lfe: EffectChain;
  readonly #surrounds: EffectChain;

  constructor(host: EffectHost) {
    const make = () => new EffectChain(host, 2);
    // Of those that tell how they work under one key, the last one is shown.
    const [surrounds, lfe, centre, front] = [make(), make(), make(), make()];
    super([surrounds, lfe, centre, front]);
    this.#front = front;
    this.#centre = centre;
    this.#lfe = lfe;
    this.#surrounds = surrounds;
  }

  get empty(): boolean {
    return this.#front.empty;
  }

  get latency(): number {
    return this.#front.latency;
  }

  set(settings: ChainHost, glide = 0): void {
    for (const chain of [this.#surrounds, this.#lfe, this.#centre, this.#front]) chain.set(settings, glide);
  }

  process(signal: readonly Float64Array[], frames: number, runIn = false): void {
    if (this.empty) return;
    const [left, right, centre, lfe, leftSurround, rightSurround] = signal;
    this.#front.process([left, right], frames, runIn);
    processMono(this.#centre, centre, frames, runIn);
    processMono(this.#lfe, lfe, frames, runIn);
    this.#surrounds.process([leftSurround, rightSurround], frames, runIn);
  }
}

/**
 * The effects of a 5.1 track or mix. Few know six channels. The others work in stereo, before the first of those or after
 * it.
 */
class SurroundChain extends ChainGroup {
  readonly #before: SurroundEffects;
  readonly #six: EffectChain;
  readonly #after: SurroundEffects;

  constructor(host: EffectHost) {
    const before = new SurroundEffects(host);
    const six = new EffectChain(host, 6);
    const after = new SurroundEffects(host);
    super([before, six, after]);
    this.#before = before;
    this.#six = six;
    this.#after = after;
  }

  get empty(): boolean {
    return this.#before.empty && this.#six.empty && this.#after.empty;
  }

  get latency(): number {
    return this.#before.latency + this.#six.latency + this.#after.latency;
  }

  set({ fx = [], fxMix, fxWet = 0, fxDry }: ChainHost, glide = 0): void {
    const first = fx.findIndex(({ channels }) => channels === 6);
    const split = first < 0 ? fx.length : first;
    const rest = { fx: fx.slice(split), fxMix, fxWet: Math.max(0, fxWet - split) };
    this.#before.set({ fx: fx.slice(0, split), fxMix, fxWet: Math.min(fxWet, split), fxDry }, glide);
    this.#six.set(rest, glide);
    this.#after.set(rest, glide);
  }

  process(signal: readonly Float64Array[], frames: number): void {
    this.#before.process(signal, frames);
    this.#six.process(signal, frames);
    this.#after.process(signal, frames);
  }
}

/** A single channel feeds both sides, and comes back as their mean. */
function processMono(chain: EffectChain, channel: Float64Array, frames: number, runIn: boolean): void {
  for (let i = 0; i < frames; i++) copy[i] = channel[i];
  chain.process([channel, copy], frames, runIn);
  for (let i = 0; i < frames; i++) channel[i] = (channel[i] + copy[i]) / 2;
}
