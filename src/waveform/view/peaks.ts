/** Minimum and maximum per 256 and per 4096 samples of a block, as [min, max] pairs. */
export interface BlockPeaks {
  readonly fine: Float32Array;
  readonly coarse: Float32Array;
}
