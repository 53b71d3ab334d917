import { clamp } from '../../core/numbers';
import type { ChainEntry } from './chain';
import { EffectChain } from './effect-chain';
import type { EffectHost } from './effect-host';
import type { ChainHost } from './graph';
import { makeBuffers } from './sum';

/** The common interface of effect chains for any number of channels. */
export type MixEffects = Pick<
  EffectChain,
  | 'empty'
  | 'latency'
  | 'isRamping'
  | 'isInPreRoll'
  | 'set'
  | 'restart'
  | 'continueChanges'
  | 'free'
  | 'process'
  | 'beginPreRoll'
  | 'pausePreRoll'
  | 'endPreRoll'
>;

const [monoCopy] = makeBuffers(1);

/** Creates the effect chain of a track or the master. */
export function makeMixEffects(host: EffectHost, channels: number): MixEffects {
  return channels === 6 ? new SurroundChain(host) : new EffectChain(host, channels);
}

/** Several chains that are controlled as one. */
abstract class ChainGroup implements MixEffects {
  readonly #chains: readonly MixEffects[];

  constructor(chains: readonly MixEffects[]) {
    this.#chains = chains;
  }

  abstract get empty(): boolean;
  abstract get latency(): number;
  abstract set(settings: ChainHost, rampFrames?: number): void;
  abstract process(signal: readonly Float64Array[], frames: number, preRoll?: boolean): void;

  get isRamping(): boolean {
    for (const chain of this.#chains) if (chain.isRamping) return true;
    return false;
  }

  get isInPreRoll(): boolean {
    return this.#chains.every((chain) => chain.isInPreRoll);
  }

  restart(): void {
    for (const chain of this.#chains) chain.restart();
  }

  beginPreRoll(): void {
    for (const chain of this.#chains) chain.beginPreRoll();
  }

  pausePreRoll(): void {
    for (const chain of this.#chains) chain.pausePreRoll();
  }

  endPreRoll(): void {
    for (const chain of this.#chains) chain.endPreRoll();
  }

  continueChanges(): boolean {
    return this.#chains.filter((chain) => chain.continueChanges()).length > 0;
  }

  free(): void {
    for (const chain of this.#chains) chain.free();
  }
}

/**
 * A chain of stereo effects for six channels, as clips on a 5.1 track have it. The front pair, the centre, the LFE and
 * the surrounds each have their own instances, as when effects are applied to a file.
 */
export class SurroundEffects extends ChainGroup {
  readonly #front: EffectChain;
  readonly #center: EffectChain;
  readonly #lfe: EffectChain;
  readonly #surrounds: EffectChain;

  constructor(host: EffectHost) {
    const make = () => new EffectChain(host, 2);
    // Of several effects that report live values with one key, the last one is shown.
    const [surrounds, lfe, center, front] = [make(), make(), make(), make()];
    super([surrounds, lfe, center, front]);
    this.#front = front;
    this.#center = center;
    this.#lfe = lfe;
    this.#surrounds = surrounds;
  }

  get empty(): boolean {
    return this.#front.empty;
  }

  get latency(): number {
    return this.#front.latency;
  }

  set(settings: ChainHost, rampFrames = 0): void {
    this.#surrounds.set(onChannels(settings, 4, 5), rampFrames);
    this.#lfe.set(onChannels(settings, 3, 3), rampFrames);
    this.#center.set(onChannels(settings, 2, 2), rampFrames);
    this.#front.set(onChannels(settings, 0, 1), rampFrames);
  }

  process(signal: readonly Float64Array[], frames: number, preRoll = false): void {
    if (this.empty) return;
    const [left, right, center, lfe, leftSurround, rightSurround] = signal;
    this.#front.process([left, right], frames, preRoll);
    processMono(this.#center, center, frames, preRoll);
    processMono(this.#lfe, lfe, frames, preRoll);
    this.#surrounds.process([leftSurround, rightSurround], frames, preRoll);
  }
}

/**
 * The effect chain of a 5.1 track or master. Few effects support six channels. So it alternates between chains of
 * stereo effects and chains of six-channel effects.
 */
class SurroundChain extends ChainGroup {
  readonly #runs: MixEffects[];
  readonly #host: EffectHost;

  constructor(host: EffectHost) {
    const runs: MixEffects[] = [new SurroundEffects(host)];
    super(runs);
    this.#runs = runs;
    this.#host = host;
  }

  get empty(): boolean {
    return this.#runs.every(({ empty }) => empty);
  }

  get latency(): number {
    return this.#runs.reduce((sum, { latency }) => sum + latency, 0);
  }

  set({ fx = [], fxMix, fxWet = 0, fxDry }: ChainHost, rampFrames = 0): void {
    const effectRuns = splitIntoRuns(fx);
    while (this.#runs.length < effectRuns.length) {
      const hasSixChannels = this.#runs.length % 2 === 1;
      this.#runs.push(hasSixChannels ? new EffectChain(this.#host, 6) : new SurroundEffects(this.#host));
    }
    let earlierEffects = 0;
    for (const [index, chain] of this.#runs.entries()) {
      const effects = effectRuns[index] ?? [];
      const dryWet = { fxMix, fxWet: clamp(fxWet - earlierEffects, 0, effects.length) };
      chain.set({ fx: effects, ...dryWet, fxDry: index === 0 ? fxDry : undefined }, rampFrames);
      earlierEffects += effects.length;
    }
  }

  process(signal: readonly Float64Array[], frames: number, preRoll = false): void {
    for (const chain of this.#runs) chain.process(signal, frames, preRoll);
  }
}

/**
 * Splits effects into runs that alternate between stereo and six channels. The first run is stereo, and may be empty.
 */
function splitIntoRuns(fx: readonly ChainEntry[]): ChainEntry[][] {
  const runs: ChainEntry[][] = [[]];
  for (const entry of fx) {
    const hasSixChannels = runs.length % 2 === 0;
    if ((entry.channels === 6) !== hasSixChannels) runs.push([]);
    runs.at(-1)!.push(entry);
  }
  return runs;
}

/** The settings for the stereo chain of two of the six channels, with their part of the routing. */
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

/** Runs a stereo chain on a mono channel: it feeds both sides, and gets their average. */
function processMono(chain: EffectChain, channel: Float64Array, frames: number, preRoll: boolean): void {
  for (let i = 0; i < frames; i++) monoCopy[i] = channel[i];
  chain.process([channel, monoCopy], frames, preRoll);
  for (let i = 0; i < frames; i++) channel[i] = (channel[i] + monoCopy[i]) / 2;
}
