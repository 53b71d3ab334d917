import { EffectChain } from './effect-chain';
import type { EffectHost } from './effect-host';
import type { ChainHost } from './graph';
import { makeBuffers } from './sum';

/** What the effects of a clip do, whatever they run on. */
export type ClipEffects = Pick<EffectChain, 'latency' | 'set' | 'restart' | 'settle' | 'free' | 'process'>;

const [copy] = makeBuffers(1);

/**
 * The effects of a clip on a track of six channels. They work in stereo, so the front pair, the centre, the LFE and the
 * surrounds have a chain each, as when the effects are applied to a file.
 */
export class SurroundEffects implements ClipEffects {
  readonly #front: EffectChain;
  readonly #centre: EffectChain;
  readonly #lfe: EffectChain;
  readonly #surrounds: EffectChain;
  readonly #chains: readonly EffectChain[];

  constructor(host: EffectHost) {
    const make = () => new EffectChain(host, 2);
    this.#chains = [
      (this.#front = make()),
      (this.#centre = make()),
      (this.#lfe = make()),
      (this.#surrounds = make()),
    ];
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
    const [left, right, centre, lfe, leftSurround, rightSurround] = signal;
    this.#front.process([left, right], frames);
    processMono(this.#centre, centre, frames);
    processMono(this.#lfe, lfe, frames);
    this.#surrounds.process([leftSurround, rightSurround], frames);
  }
}

/** A single channel feeds both sides, and comes back as their mean. */
function processMono(chain: EffectChain, channel: Float64Array, frames: number): void {
  for (let i = 0; i < frames; i++) copy[i] = channel[i];
  chain.process([channel, copy], frames);
  for (let i = 0; i < frames; i++) channel[i] = (channel[i] + copy[i]) / 2;
}
