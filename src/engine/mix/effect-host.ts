import type { DspExports } from '../dsp-exports';
import type { ChainData, ChainEntry } from './chain';
import { EffectChain, mostChannels } from './effect-chain';
import { automationFrames } from './fader';
import type { ChainMaker } from './processor';

const mostReadouts = 64;
const floatBytes = Float32Array.BYTES_PER_ELEMENT;

/** An effect in the DSP module, and what it was last told. */
interface Instance {
  handle: number;
  kind: number;
  channels: number;
  params: number[];
  /** The id of the values in each data slot. */
  data: Map<number, string>;
  readout: boolean;
}

/**
 * Keeps the effects of a graph running in the DSP module while graphs follow each other. An entry with the key
 * of an earlier one goes on as the same effect, with its tail, and is told only what has changed.
 */
export class EffectHost {
  readonly #dsp: DspExports;
  readonly #rate: number;
  readonly #strict: boolean;
  readonly #block: number;
  readonly #instances = new Map<string, Instance>();
  readonly #used = new Set<string>();

  /** `strict` fails where an enabled effect cannot run; otherwise the chain is heard without it. */
  constructor(dsp: DspExports, rate: number, { strict = false } = {}) {
    this.#dsp = dsp;
    this.#rate = rate;
    this.#strict = strict;
    this.#block = this.#allocate(mostChannels * automationFrames);
    if (this.#block === 0) throw new Error('Out of DSP memory');
  }

  readonly makeChain: ChainMaker = (entries, channels) => {
    const running = entries
      .filter((entry) => channelsOf(entry) === channels)
      .map((entry) => ({ entry, handle: this.#tell(entry) }))
      .filter(({ entry, handle }) => handle !== 0 && (entry.enabled || entry.shadow));
    return running.length > 0 ? new EffectChain(this.#dsp, this.#block, running) : null;
  };

  /** Frees the effects that no chain has asked for since the last call. */
  prune(): void {
    for (const key of this.#instances.keys()) if (!this.#used.has(key)) this.#free(key);
    this.#used.clear();
  }

  /** Empties delay lines and tails, for playback at another place. */
  reset(): void {
    for (const { handle } of this.#instances.values()) this.#dsp.fx_reset(handle);
  }

  /** The live values of the effects that report any, by the key of their entry. */
  readouts(): [key: string, values: Float32Array<ArrayBuffer>][] {
    const read: [string, Float32Array<ArrayBuffer>][] = [];
    for (const [key, { handle, readout }] of this.#instances) {
      const count = readout ? this.#dsp.fx_readout(handle, this.#block, mostReadouts) : 0;
      if (count > 0) read.push([key, new Float32Array(this.#dsp.memory.buffer, this.#block, count).slice()]);
    }
    return read;
  }

  /** Brings an entry's effect up to date and returns its handle, 0 when the module has no such effect. */
  #tell(entry: ChainEntry): number {
    const { key, kind, params, data = [] } = entry;
    this.#used.add(key);
    const known = this.#instances.get(key);
    if (known && (known.kind !== kind || known.channels !== channelsOf(entry))) this.#free(key);
    const kept = this.#instances.get(key);
    const instance = kept ?? this.#create(entry);
    if (!instance) return 0;
    for (const values of data) this.#upload(instance, values, entry.enabled);
    params.forEach((value, index) => {
      if (instance.params[index] === value) return;
      this.#dsp.fx_set(instance.handle, index, value);
      instance.params[index] = value;
    });
    if (!kept) this.#dsp.fx_reset(instance.handle);
    instance.readout = Boolean(entry.readout);
    return instance.handle;
  }

  #create(entry: ChainEntry): Instance | null {
    const { key, kind, enabled } = entry;
    const channels = channelsOf(entry);
    const handle = this.#dsp.fx_new(kind, this.#rate, channels);
    if (handle === 0) {
      if (this.#strict && enabled) throw new Error(`Unknown effect kind ${kind}`);
      return null;
    }
    const instance = { handle, kind, channels, params: [], data: new Map(), readout: false };
    this.#instances.set(key, instance);
    return instance;
  }

  #upload(instance: Instance, { slot, id, values }: ChainData, needed: boolean): void {
    if (instance.data.get(slot) === id) return;
    instance.data.set(slot, id);
    const block = this.#allocate(values.length);
    if (block === 0) {
      if (this.#strict && needed) throw new Error('Out of DSP memory');
      return;
    }
    new Float32Array(this.#dsp.memory.buffer, block, values.length).set(values);
    this.#dsp.fx_data(instance.handle, slot, block, values.length);
    this.#dsp.mem_free(block, blockBytes(values.length));
  }

  #allocate(floats: number): number {
    return this.#dsp.mem_alloc(blockBytes(floats)) >>> 0;
  }

  #free(key: string): void {
    this.#dsp.fx_free(this.#instances.get(key)!.handle);
    this.#instances.delete(key);
  }
}

function blockBytes(floats: number): number {
  return Math.max(1, floats) * floatBytes;
}

function channelsOf(entry: ChainEntry): number {
  return entry.channels === 6 ? 6 : 2;
}
