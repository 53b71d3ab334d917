import type { CurvePoint } from './params';

/** An id for data made from `source`: the same for equal content, so that a running effect is sent it only once. */
export function contentHash(source: unknown): string {
  const text = JSON.stringify(source);
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return `${text.length}:${(hash >>> 0).toString(36)}`;
}

/** Points as kernels read them: frequency and value in turn, from low to high. */
export function packCurvePoints(points: readonly CurvePoint[]): Float32Array<ArrayBuffer> {
  const sorted = points.toSorted((a, b) => a.f - b.f);
  return Float32Array.from(sorted.flatMap(({ f, g }) => [f, g]));
}
