import type { DspExports } from '../dsp-exports';
import type { ChainData, ChainEntry } from './chain';

/** The longest tail that is over before one hears it as an echo. */
const shortTail = 4800;

/** What a running effect needs of its host. */
export interface EffectMemory {
  readonly dsp: DspExports;
  /** The block in which effects find their sound and leave it. */
  readonly block: number;
  /** Lends the values a place in the module's memory. */
  lend(values: Float32Array, use: (address: number) => void): void;
}

/** An effect in the DSP module. It is told only what has changed. */
export class RunningEffect {
  readonly key: string;
  readonly kind: number;
  reporting = false;
  /** Whether it sounds on for so long that one hears what it was fed. */
  rings = false;
  /** Whether it has run, or started over, since somebody last read its live values. */
  hasRun = false;
  readonly handle: number;
  readonly #memory: EffectMemory;
  readonly #params: number[] = [];
  /** The id of the values in each data slot. */
  readonly #data = new Map<number, string>();

  constructor(memory: EffectMemory, handle: number, { key, kind }: ChainEntry) {
    this.#memory = memory;
    this.handle = handle;
    this.key = key;
    this.kind = kind;
  }

  /** Frames by which its output lags with the parameters that it was last told. */
  get latency(): number {
    return this.#memory.dsp.fx_latency(this.handle);
  }

  tell({ params, data = [], readout, tail = 0 }: ChainEntry): void {
    const { dsp } = this.#memory;
    for (const values of data) this.#upload(values);
    for (let index = 0; index < params.length; index++) {
      if (this.#params[index] === params[index]) continue;
      dsp.fx_set(this.handle, index, params[index]);
      this.#params[index] = params[index];
    }
    this.reporting = Boolean(readout);
    this.rings = tail > shortTail;
  }

  /** Starts over from silence. */
  reset(): void {
    this.hasRun = true;
    this.#memory.dsp.fx_reset(this.handle);
  }

  /** Has a signal that passes the effect go on to another one, or end here. */
  linkTo(next?: RunningEffect): void {
    this.#memory.dsp.fx_link(this.handle, next?.handle ?? 0);
  }

  process(frames: number): void {
    const { dsp, block } = this.#memory;
    this.hasRun = true;
    dsp.fx_process(this.handle, block, frames);
  }

  #upload({ slot, id, values }: ChainData): void {
    if (this.#data.get(slot) === id) return;
    this.#data.set(slot, id);
    this.#memory.lend(values, (address) =>
      this.#memory.dsp.fx_data(this.handle, slot, address, values.length),
    );
  }
}
