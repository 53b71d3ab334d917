import { clamp } from '../../core/numbers';
import type { ChainEntry } from './chain';
import { EffectChain } from './effect-chain';
import type { EffectHost } from './effect-host';
import type { ChainHost } from './graph';
import { makeBuffers } from './sum';

/** What effects do, whatever they run on. */
export type MixEffects = Pick<
  EffectChain,
  'empty' | 'latency' | 'changing' | 'set' | 'restart' | 'settle' | 'free' | 'process'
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

  get changing(): boolean {
    for (const chain of this.#chains) if (chain.changing) return true;
    return false;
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
    this.#surrounds.set(onChannels(settings, 4, 5), glide);
    this.#lfe.set(onChannels(settings, 3, 3), glide);
    this.#centre.set(onChannels(settings, 2, 2), glide);
    this.#front.set(onChannels(settings, 0, 1), glide);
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
 * The effects of a 5.1 track or mix. Few know six channels, and the others work in stereo: those in a row that are of one
 * kind make a chain, which takes its turn between those of the other kind.
 */
class SurroundChain extends ChainGroup {
  readonly #turns: MixEffects[];
  readonly #host: EffectHost;

  constructor(host: EffectHost) {
    const turns: MixEffects[] = [new SurroundEffects(host)];
    super(turns);
    this.#turns = turns;
    this.#host = host;
  }

  get empty(): boolean {
    return this.#turns.every(({ empty }) => empty);
  }

  get latency(): number {
    return this.#turns.reduce((sum, { latency }) => sum + latency, 0);
  }

  set({ fx = [], fxMix, fxWet = 0, fxDry }: ChainHost, glide = 0): void {
    const rows = inTurns(fx);
    while (this.#turns.length < rows.length) {
      const isForSix = this.#turns.length % 2 === 1;
      this.#turns.push(isForSix ? new EffectChain(this.#host, 6) : new SurroundEffects(this.#host));
    }
    let before = 0;
    for (const [index, turn] of this.#turns.entries()) {
      const row = rows[index] ?? [];
      const blended = { fxMix, fxWet: clamp(fxWet - before, 0, row.length) };
      turn.set({ fx: row, ...blended, fxDry: index === 0 ? fxDry : undefined }, glide);
      before += row.length;
    }
  }

  process(signal: readonly Float64Array[], frames: number, runIn = false): void {
    for (const turn of this.#turns) turn.process(signal, frames, runIn);
  }
}

/** Effects in rows: first those that work in stereo, of which there may be none, then by turns for six and for two. */
function inTurns(fx: readonly ChainEntry[]): ChainEntry[][] {
  const rows: ChainEntry[][] = [[]];
  for (const entry of fx) {
    const isForSix = rows.length % 2 === 0;
    if ((entry.channels === 6) !== isForSix) rows.push([]);
    rows.at(-1)!.push(entry);
  }
  return rows;
}

/** What a chain of two channels is set to. It leaves those dry that the routes leave dry among all six. */
function onChannels(settings: ChainHost, first: number, second: number): ChainHost {
  if (!settings.fx?.some(({ route }) => route)) return settings;
  const fx = settings.fx.map((entry): ChainEntry => {
    if (!entry.route) return entry;
    const { out } = entry.route;
    return {
      ...entry,
      route: { in: [0, 1], out: [out[first] === -1 ? -1 : 0, out[second] === -1 ? -1 : 1] },
    };
  });
  return { ...settings, fx };
}

/** A single channel feeds both sides, and comes back as their mean. */
function processMono(chain: EffectChain, channel: Float64Array, frames: number, runIn: boolean): void {
  for (let i = 0; i < frames; i++) copy[i] = channel[i];
  chain.process([channel, copy], frames, runIn);
  for (let i = 0; i < frames; i++) channel[i] = (channel[i] + copy[i]) / 2;
}
