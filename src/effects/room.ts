import { clamp } from '../core/numbers';

/** The width, depth and height in metres of a room with `size` cubic metres. `ratio` is that of width to depth. */
export function roomDimensions(size: number, ratio: number): [width: number, depth: number, height: number] {
  const height = clamp(0.6 * Math.cbrt(size), 2.4, 25);
  const depth = Math.sqrt(size / height / ratio);
  return [ratio * depth, depth, height];
}

/**
 * Estimates the reverberation time of a room in ms by Sabine's formula. A `perception` of 0 has the most absorption,
 * 100 the least.
 */
export function estimateDecay(size: number, ratio: number, perception: number): number {
  const [width, depth, height] = roomDimensions(size, ratio);
  const surface = 2 * (width * depth + width * height + depth * height);
  const absorption = 0.35 - (0.27 * perception) / 100;
  return clamp(Math.round((161 * size) / (surface * absorption)), 100, 15000);
}
