import type { DspExports } from '../dsp-exports';
import type { ChainData, ChainEntry } from './chain';

/** The longest tail that is not perceived as an echo, in frames. */
const maxShortTail = 4800;

/** The part of `EffectHost` that a running effect uses. */
export interface EffectMemory {
  readonly dsp: DspExports;
  /** The address of the block that effects process in place. */
  readonly blockAddress: number;
  /** Copies values to the module's memory for the duration of `use`. */
  withValues(values: Float32Array, use: (address: number) => void): void;
}

/** An effect instance in the DSP module. Only changed parameters are sent to it. */
export class RunningEffect {
  readonly key: string;
  readonly kind: number;
  hasReadout = false;
  /** Whether its tail is long enough to be perceived as an echo. */
  hasLongTail = false;
  /** Whether it has run, or was reset, since its live values were last read. */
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

  /** The latency with the current parameters, in frames. */
  get latency(): number {
    return this.#memory.dsp.fx_latency(this.handle);
  }

  update({ params, data = [], readout, tail = 0 }: ChainEntry): void {
    const { dsp } = this.#memory;
    for (const values of data) this.#upload(values);
    for (let index = 0; index < params.length; index++) {
      if (this.#params[index] === params[index]) continue;
      dsp.fx_set(this.handle, index, params[index]);
      this.#params[index] = params[index];
    }
    this.hasReadout = Boolean(readout);
    this.hasLongTail = tail > maxShortTail;
  }

  /** Clears its state. */
  reset(): void {
    this.hasRun = true;
    this.#memory.dsp.fx_reset(this.handle);
  }

  /** Sets the effect that follows in `SignalBuffers.process`, or none. */
  linkTo(next?: RunningEffect): void {
    this.#memory.dsp.fx_link(this.handle, next?.handle ?? 0);
  }

  process(frames: number): void {
    const { dsp, blockAddress } = this.#memory;
    this.hasRun = true;
    dsp.fx_process(this.handle, blockAddress, frames);
  }

  #upload({ slot, id, values }: ChainData): void {
    if (this.#data.get(slot) === id) return;
    this.#data.set(slot, id);
    this.#memory.withValues(values, (address) =>
      this.#memory.dsp.fx_data(this.handle, slot, address, values.length),
    );
  }
}
