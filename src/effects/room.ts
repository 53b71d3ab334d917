import { clamp } from '../core/numbers';

/** Width, depth and height in metres of a room of `size` cubic metres, `ratio` times as wide as deep. */
export function roomDimensions(size: number, ratio: number): [width: number, depth: number, height: number] {
  const height = clamp(0.6 * Math.cbrt(size), 2.4, 25);
  const depth = Math.sqrt(size / height / ratio);
  return [ratio * depth, depth, height];
}

/** How long such a room would ring, in ms, by Sabine's formula. `perception` of 0 absorbs most, 100 least. */
export function estimateDecay(size: number, ratio: number, perception: number): number {
  const [width, depth, height] = roomDimensions(size, ratio);
  const surface = 2 * (width * depth + width * height + depth * height);
  const absorption = 0.35 - (0.27 * perception) / 100;
  return clamp(Math.round((161 * size) / (surface * absorption)), 100, 15000);
}
