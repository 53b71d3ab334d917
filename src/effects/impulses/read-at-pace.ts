/** Zero crossings of the window to either side. More of them would only sharpen what lies near the highest frequency. */
const crossings = 12;
/** Places in the table for each of them. */
const fineness = 2048;

let table: Float32Array | undefined;
/** What was last read of each. Whoever turns the damping of a reverb asks for the same again at every move. */
const latest = new WeakMap<Float32Array, { readonly step: number; readonly read: Float32Array }>();

/** Samples as they would have been taken `step` of their own apart, with all the frequencies that both paces have. */
export function readAtPace(samples: Float32Array, step: number, length: number): Float32Array {
  if (step === 1) return samples.subarray(0, length);
  const known = latest.get(samples);
  if (known?.step === step && known.read.length === length) return known.read;
  const read = convert(samples, step, length);
  latest.set(samples, { step, read });
  return read;
}

function convert(samples: Float32Array, step: number, length: number): Float32Array {
  table ??= makeTable();
  const read = new Float32Array(length);
  // Fewer samples hold fewer frequencies.
  const share = Math.min(1, 1 / step);
  const scale = share * fineness;
  const reach = crossings / share;
  for (let i = 0; i < length; i++) {
    const at = i * step;
    const end = Math.min(samples.length, Math.ceil(at + reach));
    let sum = 0;
    for (let j = Math.max(0, Math.ceil(at - reach)); j < end; j++) {
      sum += samples[j] * table[(Math.abs(j - at) * scale + 0.5) | 0];
    }
    read[i] = sum * share;
  }
  return read;
}

/** Half of a sinc that a squared cosine fades out. */
function makeTable(): Float32Array {
  const table = new Float32Array(crossings * fineness + 2);
  table[0] = 1;
  for (let i = 1; i < crossings * fineness; i++) {
    const x = (Math.PI * i) / fineness;
    table[i] = (Math.sin(x) / x) * Math.cos(x / (2 * crossings)) ** 2;
  }
  return table;
}
