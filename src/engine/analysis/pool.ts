import { compileDspModule } from '../dsp';
import { Thread } from '../threads/thread';
import { transfer } from '../threads/thread-protocol';
import { UsedArrays } from '../threads/used-arrays';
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

/** An analysis of audio that is pushed piece by piece. All of it happens in one worker, in the order of the pushes. */
export interface Measurement<Result> {
  /** The samples move away: the caller cannot use them any more. Resolves to what the measurement made of them. */
  push(channels: Float32Array<ArrayBuffer>[]): Promise<Float32Array<ArrayBuffer>[] | null>;
  /** For a part of some audio: takes in what comes before it. */
  lead(channels: Float32Array<ArrayBuffer>[]): Promise<unknown>;
  close(): Promise<Result>;
}

/** Workers that measure audio: spectra, pitch, levels and loudness. They stay for the next request. */
export class AnalysisPool {
  readonly size: number;
  /** For the samples of requests. Those of `columns` come back. */
  readonly arrays = new UsedArrays(8);
  #threads: AnalysisThread[] = [];
  #ready: Promise<WebAssembly.Module> | undefined;
  #lastMeasurement = 0;

  constructor(size: number) {
    this.size = size;
  }

  /** Requests that are on their way. */
  get pending(): number {
    return this.#threads.reduce((sum, { jobs }) => sum + jobs, 0);
  }

  /** Has the least busy worker do something. `moving` are arrays of the message that move there without a copy. */
  async call<Op extends AnalysisOperation>(
    work: Work<Op>,
    moving: readonly Float32Array<ArrayBuffer>[] = [],
  ): Promise<Result<Op>> {
    const module = await this.#start();
    return this.#send(this.#leastBusy(), module, work, moving);
  }

  /** Opens an analysis for audio that comes in pieces. Whoever opens it closes it, also after a failure. */
  async measure<Options extends MeasurementOptions>(
    options: Options,
  ): Promise<Measurement<MeasurementResults[Options['kind']]>> {
    const module = await this.#start();
    const thread = this.#leastBusy();
    const id = ++this.#lastMeasurement;
    await this.#send(thread, module, { op: 'open', id, ...options });
    return {
      push: (channels) => this.#send(thread, module, { op: 'push', id, channels }, channels),
      lead: (channels) => this.#send(thread, module, { op: 'lead', id, channels }, channels),
      close: async () =>
        (await this.#send(thread, module, { op: 'close', id })) as MeasurementResults[Options['kind']],
    };
  }

  /** A failure is forgotten, so that the next request tries again. */
  #start(): Promise<WebAssembly.Module> {
    this.#ready ??= this.#startThreads().catch((error) => {
      this.#ready = undefined;
      throw error;
    });
    return this.#ready;
  }

  async #startThreads(): Promise<WebAssembly.Module> {
    const module = await compileDspModule();
    // Kept at hand with the page, but not in its first script.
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
    moving: readonly Float32Array<ArrayBuffer>[] = [],
  ): Promise<Result<Op>> {
    const result = await thread.run(transfer({ module, work }, moving), {
      failure: 'Analysis failed',
      onPart: (samples) => void this.arrays.put(samples),
    });
    return result as Result<Op>;
  }
}

let pool: AnalysisPool | undefined;

/** The one pool of the page. It leaves a processor to the page and the sound. */
export function getAnalysisPool(): AnalysisPool {
  pool ??= new AnalysisPool(Math.max(1, Math.min(3, (navigator.hardwareConcurrency || 4) - 1)));
  return pool;
}
