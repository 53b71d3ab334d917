import type { NoisePrint } from '../../effects/noise-print';

export interface PrintLevels {
  /** The level of each bin in dB. */
  readonly raw: Float32Array;
  /** The level of each bin in dB, averaged over a semitone on either side. */
  readonly smooth: Float32Array;
}

const semitone = 2 ** (1 / 12);

/** The levels of one channel of a noise print. Channels that it does not have use its last one. */
export function noisePrintLevels({ channels }: NoisePrint, channel: number): PrintLevels {
  const powers = channels[Math.min(channel, channels.length - 1)];
  const levelOf = (power: number) => 10 * Math.log10(power + 1e-20);
  const sums = new Float64Array(powers.length + 1);
  for (let k = 0; k < powers.length; k++) sums[k + 1] = sums[k] + powers[k];
  return {
    raw: powers.map(levelOf),
    smooth: powers.map((_, k) => {
      const first = Math.max(0, Math.floor(k / semitone) - 1);
      const end = Math.min(powers.length - 1, Math.ceil(k * semitone) + 1) + 1;
      return levelOf((sums[end] - sums[first]) / (end - first));
    }),
  };
}
