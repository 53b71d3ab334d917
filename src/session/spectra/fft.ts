/** What a transform of one length needs: the order to begin in, and each angle's cosine and sine. */
interface FftTables {
  readonly order: Uint32Array;
  readonly cos: Float64Array;
  readonly sin: Float64Array;
}

const tables = new Map<number, FftTables>();

function tablesFor(length: number): FftTables {
  let known = tables.get(length);
  if (!known) {
    const order = new Uint32Array(length);
    for (let i = 1; i < length; i++) order[i] = (order[i >> 1] >> 1) | (i & 1 ? length >> 1 : 0);
    const angles = Float64Array.from({ length: length >> 1 }, (_, k) => (-2 * Math.PI * k) / length);
    tables.set(length, (known = { order, cos: angles.map(Math.cos), sin: angles.map(Math.sin) }));
  }
  return known;
}

/** Turns complex samples into their spectrum, in place and unscaled. The length is a power of two. */
export function fft(re: Float64Array, im: Float64Array): void {
  const { length } = re;
  const { order, cos, sin } = tablesFor(length);
  for (let i = 0; i < length; i++) {
    const j = order[i];
    if (j <= i) continue;
    const [keptRe, keptIm] = [re[i], im[i]];
    re[i] = re[j];
    im[i] = im[j];
    re[j] = keptRe;
    im[j] = keptIm;
  }
  for (let half = 1, step = length >> 1; half < length; half <<= 1, step >>= 1) {
    for (let start = 0; start < length; start += 2 * half) {
      for (
        let low = start, high = start + half, angle = 0;
        angle < length >> 1;
        low++, high++, angle += step
      ) {
        const turnRe = cos[angle];
        const turnIm = sin[angle];
        const oddRe = re[high] * turnRe - im[high] * turnIm;
        const oddIm = re[high] * turnIm + im[high] * turnRe;
        re[high] = re[low] - oddRe;
        im[high] = im[low] - oddIm;
        re[low] += oddRe;
        im[low] += oddIm;
      }
    }
  }
}
