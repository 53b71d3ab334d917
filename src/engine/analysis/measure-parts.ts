import { cancellation } from '../../core/command';
import type { LoudnessResult } from './lufs-meter';
import { joinSamples, rmsWindow } from './measurements';
import type { MeasurementOptions, MeasurementResults } from './messages';
import { type AnalysisPool, getAnalysisPool } from './pool';

/** The audio to measure, such as an audio state. */
export interface MeasuredAudio {
  readonly sampleRate: number;
  readonly channels: readonly {
    readonly length: number;
    toArray(start: number, end: number): Float32Array<ArrayBuffer>;
  }[];
}

export interface MeasuringOptions {
  /** Default: all of it. */
  start?: number;
  end?: number;
  /** The length of an RMS window of "stats". Default: 50 ms. */
  windowMs?: number;
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** The approximate number of frames per message to a worker. */
const pieceFrames = 2 ** 18;

/** Frames after a part that its last true peaks depend on. */
const truePeakLookahead = 32;

/** In seconds. Shorter parts would save no time. */
const minPartSeconds = 30;

/**
 * Measures audio in parallel, in one part per thread of the pool. The caller combines the `parts`. `loudness` is that
 * of the whole.
 */
export async function measureParts<Kind extends 'stats' | 'loudness'>(
  kind: Kind,
  { sampleRate: rate, channels }: MeasuredAudio,
  { start = 0, end = channels[0]?.length ?? 0, windowMs, signal, onProgress }: MeasuringOptions = {},
): Promise<{ parts: MeasurementResults[Kind][]; loudness: LoudnessResult }> {
  const pool = getAnalysisPool();
  const window = kind === 'stats' ? rmsWindow(rate, windowMs) : 1;
  const length = end - start;
  const piece = Math.max(1, Math.floor(pieceFrames / window)) * window;
  const failed = new AbortController();
  let done = 0;

  const measure = async (from: number, to: number) => {
    const stream = { rate, channels: channels.length };
    const measurement = await pool.measure({ kind, windowMs, ...stream } as MeasurementOptions & {
      kind: Kind;
    });
    const read = (first: number, last: number) => channels.map((channel) => channel.toArray(first, last));
    try {
      // With silence around a part, the jumps at its edges would count as peaks.
      if (from > 0) await measurement.prime(read(Math.max(0, from - rate), from));
      let previous: Promise<unknown> | undefined;
      for (let at = from; at < to; at += piece) {
        if (signal?.aborted) throw cancellation();
        failed.signal.throwIfAborted();
        const next = Math.min(to, at + piece);
        const pushed = measurement.push(read(at, next)).then(() => {
          done += next - at;
          onProgress?.(done / length);
        });
        pushed.catch(() => undefined);
        // One piece is always queued, so that the worker never waits.
        await previous;
        previous = pushed;
      }
      await previous;
    } catch (error) {
      failed.abort(error);
      await measurement.close().catch(() => undefined);
      throw error;
    }
    const result = await measurement.close(read(to, to + truePeakLookahead));
    if (!result) throw new Error('Analysis failed');
    return result;
  };

  const bounds = partBounds(start, end, rate, window, pool.size);
  const parts = await Promise.all(bounds.slice(1).map((to, index) => measure(bounds[index], to)));
  return { parts, loudness: await joinLoudness(pool, rate, parts) };
}

/**
 * The starts of the parts, and the end. Parts begin on whole seconds, as loudness hops do, and on whole RMS windows. If
 * these seldom coincide, there are fewer parts.
 */
export function partBounds(
  start: number,
  end: number,
  rate: number,
  window: number,
  maxParts: number,
): number[] {
  const alignment = (rate * window) / greatestCommonDivisor(rate, window);
  const count = Math.max(1, Math.min(maxParts, Math.floor((end - start) / (minPartSeconds * rate))));
  const length = Math.ceil((end - start) / count / alignment) * alignment;
  const bounds = [start];
  for (let at = start + length; at < end; at += length) bounds.push(at);
  return [...bounds, end];
}

function greatestCommonDivisor(a: number, b: number): number {
  return b === 0 ? a : greatestCommonDivisor(b, a % b);
}

async function joinLoudness(
  pool: AnalysisPool,
  rate: number,
  parts: readonly { loudness: LoudnessResult; hops: Float32Array<ArrayBuffer> }[],
): Promise<LoudnessResult> {
  const [{ loudness: first }] = parts;
  if (parts.length === 1) return first;
  const hops = joinSamples(parts.map((part) => part.hops));
  const highest = (peaks: 'truePeak' | 'samplePeak') =>
    first[peaks].map((_, c) => Math.max(...parts.map(({ loudness }) => loudness[peaks][c])));
  return {
    ...(await pool.call({ op: 'join', rate, hops }, [hops])),
    truePeak: highest('truePeak'),
    samplePeak: highest('samplePeak'),
  };
}
