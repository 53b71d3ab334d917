/** A triangular filter over adjacent bins of a spectrum. */
export interface MelBand {
  readonly firstBin: number;
  readonly weights: Float64Array;
}

export interface MelRange {
  readonly bands: number;
  /** Both in Hz. */
  readonly low: number;
  readonly high: number;
}

/** A mel filter bank for spectra of transforms of `size` samples. */
export function makeMelBands(size: number, rate: number, { bands, low, high }: MelRange): MelBand[] {
  const from = toMel(low);
  const step = (toMel(high) - from) / (bands + 1);
  const edges = Array.from({ length: bands + 2 }, (_, i) => (fromMel(from + i * step) * size) / rate);
  return Array.from({ length: bands }, (_, band) => {
    const [left, center, right] = edges.slice(band, band + 3);
    const firstBin = Math.max(0, Math.floor(left));
    const lastBin = Math.min(size / 2, Math.ceil(right));
    const weights = Float64Array.from({ length: Math.max(0, lastBin - firstBin + 1) }, (_, i) => {
      const bin = firstBin + i;
      const weight =
        bin < center ? (bin - left) / (center - left || 1) : (right - bin) / (right - center || 1);
      return Math.max(0, weight);
    });
    return { firstBin, weights };
  });
}

/** Writes the natural logarithm of the energy of each band. `floor` keeps it finite in silence. */
export function measureLogBands(
  power: Float64Array,
  bands: readonly MelBand[],
  floor: number,
  target: Float64Array,
): void {
  for (let band = 0; band < bands.length; band++) {
    const { firstBin, weights } = bands[band];
    let energy = floor;
    for (let i = 0; i < weights.length; i++) energy += weights[i] * power[firstBin + i];
    target[band] = Math.log(energy);
  }
}

/**
 * Returns a function that writes `count` cepstral coefficients: the DCT of logarithmic band energies, without the first
 * coefficient, which stands for the level.
 */
export function makeCepstrum(bands: number, count: number) {
  const cosines = Float64Array.from({ length: count * bands }, (_, i) =>
    Math.cos((Math.PI * (Math.floor(i / bands) + 1) * ((i % bands) + 0.5)) / bands),
  );
  return (energies: Float64Array, target: Float32Array | Float64Array, at = 0): void => {
    for (let k = 0; k < count; k++) {
      let sum = 0;
      for (let band = 0; band < bands; band++) sum += cosines[k * bands + band] * energies[band];
      target[at + k] = sum;
    }
  };
}

function toMel(hertz: number): number {
  return 2595 * Math.log10(1 + hertz / 700);
}

function fromMel(mel: number): number {
  return 700 * (10 ** (mel / 2595) - 1);
}
