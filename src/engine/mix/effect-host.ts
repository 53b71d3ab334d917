import type { DspExports } from '../dsp-exports';
import type { ChainEntry } from './chain';
import { automationFrames } from './fader';
import { type EffectMemory, RunningEffect } from './running-effect';
import { SignalBuffers, signalBufferBytes } from './signal-buffers';

const maxChannels = 6;
const maxReadouts = 64;
const floatBytes = Float32Array.BYTES_PER_ELEMENT;

/** The memory that is pre-faulted for later effects, in all and per block. */
const preFaultBytes = 32 * 2 ** 20;
const preFaultBytesPerBlock = 2 ** 16;
const pageBytes = 4096;

interface EffectHostOptions {
  /** Throws if an enabled effect cannot run. Otherwise it is left out of the chain. */
  strict?: boolean;
  /** The largest block, in frames. */
  blockFrames?: number;
}

/** Runs the effects of a mix in one instance of the DSP module. */
export class EffectHost implements EffectMemory {
  readonly dsp: DspExports;
  readonly blockAddress: number;
  readonly signalBuffers: SignalBuffers;
  /** The largest block, in frames. */
  readonly blockFrames: number;
  /** The sample rate. */
  readonly rate: number;
  readonly #strict: boolean;
  readonly #running = new Set<RunningEffect>();
  #samples = new Float32Array(0);
  /** The allocation that is being pre-faulted, and how much of it is done. */
  #reserve = 0;
  #preFaulted = 0;

  constructor(
    dsp: DspExports,
    rate: number,
    { strict = false, blockFrames = automationFrames }: EffectHostOptions = {},
  ) {
    this.dsp = dsp;
    this.rate = rate;
    this.#strict = strict;
    this.blockFrames = blockFrames;
    this.blockAddress = this.#allocate(maxChannels * blockFrames);
    const address = this.#allocate(signalBufferBytes / floatBytes);
    if (this.blockAddress === 0 || address === 0) throw new Error('Out of DSP memory');
    this.signalBuffers = new SignalBuffers(this, address);
  }

  /** Creates a host with an instance of the module. */
  static start(module: WebAssembly.Module, rate: number, options?: EffectHostOptions): EffectHost {
    const { exports } = new WebAssembly.Instance(module, {});
    return new EffectHost(exports as unknown as DspExports, rate, options);
  }

  /** A view of the block. It is detached whenever the module's memory grows. */
  get samples(): Float32Array {
    if (this.#samples.length === 0) {
      this.#samples = new Float32Array(
        this.dsp.memory.buffer,
        this.blockAddress,
        maxChannels * this.blockFrames,
      );
    }
    return this.#samples;
  }

  /**
   * Pre-faults memory for later effects and their tables: the first write to a fresh page can take longer than a block
   * of sound. Called for each block while nothing plays.
   */
  preFaultMemory(): void {
    if (this.#preFaulted >= preFaultBytes) return;
    if (this.#reserve === 0) this.#reserve = this.dsp.mem_alloc(preFaultBytes) >>> 0;
    if (this.#reserve === 0) {
      this.#preFaulted = preFaultBytes; // There is no more memory.
      return;
    }
    const bytes = new Uint8Array(
      this.dsp.memory.buffer,
      this.#reserve + this.#preFaulted,
      preFaultBytesPerBlock,
    );
    for (let at = 0; at < preFaultBytesPerBlock; at += pageBytes) bytes[at] = 0;
    this.#preFaulted += preFaultBytesPerBlock;
    if (this.#preFaulted === preFaultBytes) this.#releaseReserve();
  }

  /** Frees the pre-faulted memory for the allocation that follows. More is pre-faulted after that. */
  #useReserve(): void {
    this.#releaseReserve();
    this.#preFaulted = 0;
  }

  #releaseReserve(): void {
    if (this.#reserve !== 0) this.dsp.mem_free(this.#reserve, preFaultBytes);
    this.#reserve = 0;
  }

  /** Creates an effect. Null: the module has none of this kind. */
  start(entry: ChainEntry, channels: number): RunningEffect | null {
    this.#useReserve();
    const handle = this.dsp.fx_new(entry.kind, this.rate, channels);
    if (handle === 0) {
      if (this.#strict && entry.enabled) throw new Error(`Unknown effect kind ${entry.kind}`);
      return null;
    }
    const effect = new RunningEffect(this, handle, entry);
    this.#running.add(effect);
    effect.update(entry);
    effect.reset();
    return effect;
  }

  stop(effect: RunningEffect): void {
    this.dsp.fx_free(effect.handle);
    this.#running.delete(effect);
  }

  /**
   * The live values of all effects that report any, by the key of their entry. Effects that have not run since the last
   * call are left out: the pieces of a cut clip have effects with the same key, and only one piece plays.
   */
  readouts(): [key: string, values: Float32Array<ArrayBuffer>][] {
    const read: [string, Float32Array<ArrayBuffer>][] = [];
    for (const effect of this.#running) {
      const { key, handle, hasReadout, hasRun } = effect;
      const count = hasReadout && hasRun ? this.dsp.fx_readout(handle, this.blockAddress, maxReadouts) : 0;
      effect.hasRun = false;
      if (count > 0) read.push([key, new Float32Array(this.samples.subarray(0, count))]);
    }
    return read;
  }

  withValues(values: Float32Array, use: (address: number) => void): void {
    this.#useReserve();
    const address = this.#allocate(values.length);
    if (address === 0) {
      if (this.#strict) throw new Error('Out of DSP memory');
      return;
    }
    new Float32Array(this.dsp.memory.buffer, address, values.length).set(values);
    use(address);
    this.dsp.mem_free(address, blockBytes(values.length));
  }

  #allocate(floats: number): number {
    return this.dsp.mem_alloc(blockBytes(floats)) >>> 0;
  }
}

function blockBytes(floats: number): number {
  return Math.max(1, floats) * floatBytes;
}
