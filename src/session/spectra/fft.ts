/** The tables for one length: the bit-reversed indices and the twiddle factors. */
interface FftTables {
  readonly bitReversed: Uint32Array;
  readonly cos: Float64Array;
  readonly sin: Float64Array;
}

const tableCache = new Map<number, FftTables>();

function tablesFor(length: number): FftTables {
  let cached = tableCache.get(length);
  if (!cached) {
    const bitReversed = new Uint32Array(length);
    for (let i = 1; i < length; i++) bitReversed[i] = (bitReversed[i >> 1] >> 1) | (i & 1 ? length >> 1 : 0);
    const angles = Float64Array.from({ length: length >> 1 }, (_, k) => (-2 * Math.PI * k) / length);
    tableCache.set(length, (cached = { bitReversed, cos: angles.map(Math.cos), sin: angles.map(Math.sin) }));
  }
  return cached;
}

/**
 * Computes an unscaled complex FFT in place. The length must be a power of two, at least 4. Radix-4 stages halve the
 * memory accesses of radix-2 ones.
 */
export function fft(re: Float64Array, im: Float64Array): void {
  const { length } = re;
  const { bitReversed, cos, sin } = tablesFor(length);
  bitReverse(re, im, bitReversed);
  firstRadix4Stage(re, im);
  let combinedLength = 4;
  for (; 4 * combinedLength <= length; combinedLength *= 4) radix4Stage(re, im, combinedLength, cos, sin);
  if (combinedLength < length) radix2Stage(re, im, combinedLength, cos, sin);
}

function bitReverse(re: Float64Array, im: Float64Array, bitReversed: Uint32Array): void {
  for (let i = 0; i < bitReversed.length; i++) {
    const j = bitReversed[i];
    if (j <= i) continue;
    const savedRe = re[i];
    const savedIm = im[i];
    re[i] = re[j];
    im[i] = im[j];
    re[j] = savedRe;
    im[j] = savedIm;
  }
}

/** The first two stages at once. Their twiddle factors are 1 and -i, so they need no multiplications. */
function firstRadix4Stage(re: Float64Array, im: Float64Array): void {
  for (let i = 0; i < re.length; i += 4) {
    const sumRe = re[i] + re[i + 1];
    const sumIm = im[i] + im[i + 1];
    const differenceRe = re[i] - re[i + 1];
    const differenceIm = im[i] - im[i + 1];
    const otherSumRe = re[i + 2] + re[i + 3];
    const otherSumIm = im[i + 2] + im[i + 3];
    const otherDifferenceRe = re[i + 2] - re[i + 3];
    const otherDifferenceIm = im[i + 2] - im[i + 3];
    re[i] = sumRe + otherSumRe;
    im[i] = sumIm + otherSumIm;
    re[i + 1] = differenceRe + otherDifferenceIm;
    im[i + 1] = differenceIm - otherDifferenceRe;
    re[i + 2] = sumRe - otherSumRe;
    im[i + 2] = sumIm - otherSumIm;
    re[i + 3] = differenceRe - otherDifferenceIm;
    im[i + 3] = differenceIm + otherDifferenceRe;
  }
}

/** Combines spectra of length `quarter`, four at a time. */
function radix4Stage(
  re: Float64Array,
  im: Float64Array,
  quarter: number,
  cos: Float64Array,
  sin: Float64Array,
): void {
  const { length } = re;
  const step = length / (4 * quarter);
  for (let start = 0; start < length; start += 4 * quarter) {
    for (let k = 0; k < quarter; k++) {
      const a = start + k;
      const b = a + quarter;
      const c = b + quarter;
      const d = c + quarter;
      const innerCos = cos[2 * k * step];
      const innerSin = sin[2 * k * step];
      const outerCos = cos[k * step];
      const outerSin = sin[k * step];
      const bRe = re[b] * innerCos - im[b] * innerSin;
      const bIm = re[b] * innerSin + im[b] * innerCos;
      const dRe = re[d] * innerCos - im[d] * innerSin;
      const dIm = re[d] * innerSin + im[d] * innerCos;
      const evenRe = re[c] + dRe;
      const evenIm = im[c] + dIm;
      const oddRe = re[c] - dRe;
      const oddIm = im[c] - dIm;
      const turnedEvenRe = evenRe * outerCos - evenIm * outerSin;
      const turnedEvenIm = evenRe * outerSin + evenIm * outerCos;
      const turnedOddRe = oddRe * outerCos - oddIm * outerSin;
      const turnedOddIm = oddRe * outerSin + oddIm * outerCos;
      const sumRe = re[a] + bRe;
      const sumIm = im[a] + bIm;
      const differenceRe = re[a] - bRe;
      const differenceIm = im[a] - bIm;
      re[a] = sumRe + turnedEvenRe;
      im[a] = sumIm + turnedEvenIm;
      re[b] = differenceRe + turnedOddIm;
      im[b] = differenceIm - turnedOddRe;
      re[c] = sumRe - turnedEvenRe;
      im[c] = sumIm - turnedEvenIm;
      re[d] = differenceRe - turnedOddIm;
      im[d] = differenceIm + turnedOddRe;
    }
  }
}

/** Combines spectra of length `half`, two at a time. */
function radix2Stage(
  re: Float64Array,
  im: Float64Array,
  half: number,
  cos: Float64Array,
  sin: Float64Array,
): void {
  const step = re.length / (2 * half);
  for (let start = 0; start < re.length; start += 2 * half) {
    for (let k = 0; k < half; k++) {
      const low = start + k;
      const high = low + half;
      const turnedRe = re[high] * cos[k * step] - im[high] * sin[k * step];
      const turnedIm = re[high] * sin[k * step] + im[high] * cos[k * step];
      re[high] = re[low] - turnedRe;
      im[high] = im[low] - turnedIm;
      re[low] += turnedRe;
      im[low] += turnedIm;
    }
  }
}
