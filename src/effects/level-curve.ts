/** The gain of a compressor at a level, in dB, with a quadratic soft knee. */
export function compressionGainDb(level: number, threshold: number, ratio: number, knee = 0): number {
  return (1 / Math.max(1, ratio) - 1) * excess(level - threshold, knee);
}

/** The gain of a downward expander at a level, in dB, with a quadratic soft knee. */
export function expansionGainDb(level: number, threshold: number, ratio: number, knee = 0): number {
  return (1 - Math.max(1, ratio)) * excess(threshold - level, knee);
}

/** The amount by which a level exceeds the threshold, in dB. Quadratic within the knee. */
function excess(distance: number, knee: number): number {
  return knee > 0 && 2 * Math.abs(distance) <= knee
    ? (distance + knee / 2) ** 2 / (2 * knee)
    : Math.max(0, distance);
}
