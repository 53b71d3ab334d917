import type { CurvePoint } from './params';

/** A content hash (FNV-1a) as the id of kernel data. Unchanged data keeps its id, and is not sent again. */
export function contentHash(source: unknown): string {
  const text = JSON.stringify(source);
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return `${text.length}:${(hash >>> 0).toString(36)}`;
}

/** Packs points for kernels: alternating frequencies and values, by ascending frequency. */
export function packCurvePoints(points: readonly CurvePoint[]): Float32Array<ArrayBuffer> {
  const sorted = points.toSorted((a, b) => a.f - b.f);
  return Float32Array.from(sorted.flatMap(({ f, g }) => [f, g]));
}
