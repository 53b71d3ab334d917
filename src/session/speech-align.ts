import { speechFeatures } from './speech/features';
import { dtw, mapAt, pathToMap, type WarpPath } from './speech/time-warp';
import { wsola } from './speech/wsola';

/** How finely the timing is compared: `hop` in seconds, `smooth` in steps of it. */
export const ALIGN_PRECISIONS = [
  { id: 'low', label: 'Low (fast)', hop: 0.02, smooth: 3 },
  { id: 'medium', label: 'Medium', hop: 0.01, smooth: 5 },
  { id: 'high', label: 'High (slow)', hop: 0.005, smooth: 9 },
] as const;

export type AlignPrecision = (typeof ALIGN_PRECISIONS)[number]['id'];

export interface AlignedSpeech {
  /** The unaligned speech in the reference's timing, and as long as that. */
  readonly channels: Float32Array<ArrayBuffer>[];
  /** For each step of `hop` seconds of the reference, the step of the unaligned speech that it matches. */
  readonly map: Float64Array;
  readonly path: WarpPath;
  readonly hop: number;
}

const windowSeconds = 0.015;
const searchSeconds = 0.008;
/** How far both may drift apart, in seconds and as a share of the longer one. */
const drift = { seconds: 1.5, share: 0.3, leastSeconds: 1 };
/** Frames of the reference times the reach of the band: what bounds time and memory for long clips. */
const mostCells = 20_000_000;

/** Gives speech the timing of another recording of the same words. Its pitch stays. Meant for a thread. */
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
  const part = (from: number, to: number) => (fraction: number) => onProgress(from + (to - from) * fraction);
  const a = speechFeatures(reference, rate, hop, part(0, 0.15));
  const b = speechFeatures(unaligned, rate, hop, part(0.15, 0.3));
  const wanted = Math.max(drift.seconds / hop, drift.share * Math.max(a.length, b.length));
  const band = Math.min(wanted, Math.max(drift.leastSeconds / hop, mostCells / a.length));
  const path = dtw(a, b, { band, onProgress: part(0.3, 0.6) });
  const map = pathToMap(path, a.length, smooth);
  const step = rate * hop;
  const channels = wsola(unaligned, reference[0].length, (frame) => mapAt(map, frame / step) * step, {
    win: 2 * Math.round(rate * windowSeconds),
    tol: Math.round(rate * searchSeconds),
    onProgress: part(0.6, 1),
  });
  return { channels, map, path, hop };
}
