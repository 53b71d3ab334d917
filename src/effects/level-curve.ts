/** By how many dB a compressor turns a level down. Over the width of the knee it sets in gradually. */
export function compressionGainDb(level: number, threshold: number, ratio: number, knee = 0): number {
  return (1 / Math.max(1, ratio) - 1) * excess(level - threshold, knee);
}

/** By how many dB an expander turns a level down that lies under its threshold. */
export function expansionGainDb(level: number, threshold: number, ratio: number, knee = 0): number {
  return (1 - Math.max(1, ratio)) * excess(threshold - level, knee);
}

/** How far a level is past the threshold, rounded off where it passes. */
function excess(distance: number, knee: number): number {
  return knee > 0 && 2 * Math.abs(distance) <= knee
    ? (distance + knee / 2) ** 2 / (2 * knee)
    : Math.max(0, distance);
}
