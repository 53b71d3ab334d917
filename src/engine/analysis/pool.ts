import { compileDspModule } from '../dsp';
import { ArrayPool } from '../threads/array-pool';
import { Thread } from '../threads/thread';
import { transfer } from '../threads/thread-protocol';
import type {
  AnalysisOperation,
  AnalysisOperations,
  AnalysisProtocol,
  AnalysisWork,
  MeasurementOptions,
  MeasurementResults,
} from './messages';

type Result<Op extends AnalysisOperation> = AnalysisOperations[Op]['result'];
type Work<Op extends AnalysisOperation> = Extract<AnalysisWork, { op: Op }>;

type AnalysisThread = Thread<AnalysisProtocol>;

/** A streaming measurement. It runs in one worker, in the order of the pushes. */
export interface Measurement<Result> {
  /**
   * Transfers the samples to the worker. Resolves to the processed audio, or null if the measurement doesn't change it.
   */
  push(channels: Float32Array<ArrayBuffer>[]): Promise<Float32Array<ArrayBuffer>[] | null>;
  /** Primes the measurement with the audio before the part that is measured. */
  prime(channels: Float32Array<ArrayBuffer>[]): Promise<unknown>;
  /** `next`: the audio after the measured part, which the last true peaks depend on. Default: silence. */
  close(next?: Float32Array<ArrayBuffer>[]): Promise<Result>;
}

/** A pool of workers that measure spectra, pitch, levels and loudness. */
export class AnalysisPool {
  readonly size: number;
  /** Arrays for the samples of requests. `columns` returns them for reuse. */
  readonly arrays = new ArrayPool(8);
  #threads: AnalysisThread[] = [];
  #ready: Promise<WebAssembly.Module> | undefined;
  #lastMeasurement = 0;

  constructor(size: number) {
    this.size = size;
  }

  /** The number of pending requests. */
  get pending(): number {
    return this.#threads.reduce((sum, { jobs }) => sum + jobs, 0);
  }

  /** Runs an operation in the least busy worker. Arrays in `transferables` are transferred. */
  async call<Op extends AnalysisOperation>(
    work: Work<Op>,
    transferables: readonly Float32Array<ArrayBuffer>[] = [],
  ): Promise<Result<Op>> {
    const module = await this.#start();
    return this.#send(this.#leastBusy(), module, work, transferables);
  }

  /** Opens a streaming measurement. The caller closes it, also after a failure. */
  async measure<Options extends MeasurementOptions>(
    options: Options,
  ): Promise<Measurement<MeasurementResults[Options['kind']]>> {
    const module = await this.#start();
    const thread = this.#leastBusy();
    const id = ++this.#lastMeasurement;
    await this.#send(thread, module, { op: 'open', id, ...options });
    return {
      push: (channels) => this.#send(thread, module, { op: 'push', id, channels }, channels),
      prime: (channels) => this.#send(thread, module, { op: 'prime', id, channels }, channels),
      close: async (next) =>
        (await this.#send(
          thread,
          module,
          { op: 'close', id, next },
          next,
        )) as MeasurementResults[Options['kind']],
    };
  }

  /** Starts the workers once. After a failure, the next request tries again. */
  #start(): Promise<WebAssembly.Module> {
    this.#ready ??= this.#startThreads().catch((error) => {
      this.#ready = undefined;
      throw error;
    });
    return this.#ready;
  }

  async #startThreads(): Promise<WebAssembly.Module> {
    const module = await compileDspModule();
    // Inlined, so that it works without the server, but lazily loaded.
    const { default: AnalysisWorker } = await import('./worker?worker&inline');
    this.#threads = Array.from({ length: this.size }, () => new Thread(() => new AnalysisWorker()));
    return module;
  }

  #leastBusy(): AnalysisThread {
    return this.#threads.reduce((least, thread) => (thread.jobs < least.jobs ? thread : least));
  }

  async #send<Op extends AnalysisOperation>(
    thread: AnalysisThread,
    module: WebAssembly.Module,
    work: Work<Op>,
    transferables: readonly Float32Array<ArrayBuffer>[] = [],
  ): Promise<Result<Op>> {
    const result = await thread.run(transfer({ module, work }, transferables), {
      failure: 'Analysis failed',
      onPart: (samples) => void this.arrays.put(samples),
    });
    return result as Result<Op>;
  }
}

let pool: AnalysisPool | undefined;

/** The shared pool of the page. One processor is left to the page and the audio thread. */
export function getAnalysisPool(): AnalysisPool {
  pool ??= new AnalysisPool(Math.max(1, Math.min(3, (navigator.hardwareConcurrency || 4) - 1)));
  return pool;
}
