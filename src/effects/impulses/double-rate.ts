/** Old samples on either side that a new one is worked out from. */
const halfTaps = 20;

/** What those at each distance add to it: a sinc that a raised cosine ends. */
const taps = Float64Array.from({ length: halfTaps }, (_, i) => {
  const angle = Math.PI * (i + 0.5);
  return (Math.sin(angle) / angle) * Math.cos(angle / (2 * halfTaps)) ** 2;
});

/** Fills a channel with an impulse response of half its sample rate, so that sounds through either are the same. */
export function doubleRate(source: Float32Array, target: Float32Array): void {
  const samples = new Float32Array(source.length + 2 * halfTaps);
  samples.set(source, halfTaps);
  for (let i = 0; i < target.length; i += 2) {
    const left = i / 2 + halfTaps;
    let between = 0;
    for (let k = 0; k < halfTaps; k++) between += taps[k] * (samples[left - k] + samples[left + 1 + k]);
    target[i] = samples[left] / 2;
    target[i + 1] = between / 2;
  }
}
