export type Waveform = 'sine' | 'triangle' | 'square' | 'sawtooth' | 'inverseSawtooth';

const minSymmetry = 0.05;

/**
 * The PolyBLEP correction that band-limits a step of 2 in a waveform, to reduce aliasing. `step` is the change of the
 * phase per sample. See V. Välimäki and A. Huovilainen, "Antialiasing oscillators in subtractive synthesis".
 */
export function polyBlep(phase: number, step: number): number {
  if (step <= 0) return 0;
  if (phase < step) {
    const x = phase / step;
    return 2 * x - x * x - 1;
  }
  if (phase > 1 - step) {
    const x = (phase - 1) / step;
    return x * x + 2 * x + 1;
  }
  return 0;
}

/** Returns a sample of a waveform, from -1 to 1. `symmetry` is the share of the first half in the period. */
export function waveSample(shape: Waveform, phase: number, step = 0, symmetry = 0.5): number {
  const first = Math.min(1 - minSymmetry, Math.max(minSymmetry, symmetry));
  switch (shape) {
    case 'triangle':
      if (first === 0.5) {
        if (phase < 0.25) return 4 * phase;
        return phase < 0.75 ? 2 - 4 * phase : 4 * phase - 4;
      } else {
        const place = (phase + first / 2) % 1;
        return place < first ? (2 * place) / first - 1 : 1 - (2 * (place - first)) / (1 - first);
      }
    case 'square': {
      const smoothing = polyBlep(phase, step) - polyBlep((phase + 1 - first) % 1, step);
      return (phase < first ? 1 : -1) + smoothing;
    }
    case 'sawtooth':
      return 2 * phase - 1 - polyBlep(phase, step);
    case 'inverseSawtooth':
      return 1 - 2 * phase + polyBlep(phase, step);
    default:
      return Math.sin(2 * Math.PI * warp(phase, first));
  }
}

function warp(phase: number, first: number): number {
  if (first === 0.5) return phase;
  return phase < first ? (0.5 * phase) / first : 0.5 + (0.5 * (phase - first)) / (1 - first);
}
