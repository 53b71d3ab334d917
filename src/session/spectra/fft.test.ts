import { expect, test } from 'vitest';
import { fft } from './fft';

test.each([4, 8, 32, 64])('equals the discrete Fourier transform of %i samples', (length) => {
  const samples = Array.from({ length }, (_, n) => [Math.sin(n * n), Math.cos(3 * n + 1)]);
  const re = Float64Array.from(samples, ([real]) => real);
  const im = Float64Array.from(samples, ([, imaginary]) => imaginary);
  fft(re, im);
  for (let k = 0; k < length; k++) {
    let sumRe = 0;
    let sumIm = 0;
    for (const [n, [real, imaginary]] of samples.entries()) {
      const angle = (-2 * Math.PI * k * n) / length;
      sumRe += real * Math.cos(angle) - imaginary * Math.sin(angle);
      sumIm += real * Math.sin(angle) + imaginary * Math.cos(angle);
    }
    expect(re[k]).toBeCloseTo(sumRe);
    expect(im[k]).toBeCloseTo(sumIm);
  }
});
