/** Source samples on each side of an interpolated one. */
const halfTaps = 20;

/** The taps of one side: a windowed sinc (Hann). */
const taps = Float64Array.from({ length: halfTaps }, (_, i) => {
  const angle = Math.PI * (i + 0.5);
  return (Math.sin(angle) / angle) * Math.cos(angle / (2 * halfTaps)) ** 2;
});

/**
 * Upsamples an impulse response to twice its sample rate. Halves its amplitude, so that its frequency response stays
 * the same.
 */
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
