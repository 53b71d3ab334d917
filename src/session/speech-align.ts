import { speechFeatures } from './speech/features';
import { dtw, mapAt, pathToMap, type WarpPath } from './speech/time-warp';
import { wsola } from './speech/wsola';

/** The resolution of the alignment: `hop` in seconds, `smooth` in hops. */
export const ALIGN_PRECISIONS = [
  { id: 'low', label: 'Low (fast)', hop: 0.02, smooth: 3 },
  { id: 'medium', label: 'Medium', hop: 0.01, smooth: 5 },
  { id: 'high', label: 'High (slow)', hop: 0.005, smooth: 9 },
] as const;

export type AlignPrecision = (typeof ALIGN_PRECISIONS)[number]['id'];

export interface AlignedSpeech {
  /** The aligned speech, as long as the reference. */
  readonly channels: Float32Array<ArrayBuffer>[];
  /** The matching position in the unaligned speech for each hop of the reference, in hops. */
  readonly map: Float64Array;
  readonly path: WarpPath;
  readonly hop: number;
}

const windowSeconds = 0.015;
const searchSeconds = 0.008;
/**
 * The largest time difference between both recordings: in seconds or relative to the longer one, whichever is larger.
 * `minSeconds` is allowed regardless of `maxCells`.
 */
const maxDrift = { seconds: 1.5, share: 0.3, minSeconds: 1 };
/** Limits the size of the search band, and so the time and memory for long clips. */
const maxCells = 20_000_000;

/**
 * Aligns speech to another recording of the same words, by dynamic time warping of spectral features and
 * time-stretching by WSOLA. The pitch stays the same. Meant for a thread.
 */
export function alignSpeech(
  reference: readonly Float32Array[],
  unaligned: readonly Float32Array[],
  rate: number,
  {
    precision = 'medium',
    onProgress = () => {},
  }: { precision?: AlignPrecision; onProgress?: (fraction: number) => void } = {},
): AlignedSpeech {
  const { hop, smooth } = ALIGN_PRECISIONS.find(({ id }) => id === precision) ?? ALIGN_PRECISIONS[1];
  const partProgress = (from: number, to: number) => (fraction: number) =>
    onProgress(from + (to - from) * fraction);
  const a = speechFeatures(reference, rate, hop, partProgress(0, 0.15));
  const b = speechFeatures(unaligned, rate, hop, partProgress(0.15, 0.3));
  const allowedDrift = Math.max(maxDrift.seconds / hop, maxDrift.share * Math.max(a.length, b.length));
  const band = Math.min(allowedDrift, Math.max(maxDrift.minSeconds / hop, maxCells / a.length));
  const path = dtw(a, b, { band, onProgress: partProgress(0.3, 0.6) });
  const map = pathToMap(path, a.length, smooth);
  const step = rate * hop;
  const channels = wsola(unaligned, reference[0].length, (frame) => mapAt(map, frame / step) * step, {
    win: 2 * Math.round(rate * windowSeconds),
    tol: Math.round(rate * searchSeconds),
    onProgress: partProgress(0.6, 1),
  });
  return { channels, map, path, hop };
}
