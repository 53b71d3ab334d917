/*
 * Synthesizes coloured noise for one or more channels and computes the spectrum that the noise
 * settings lead to. White noise from a seeded random generator runs through a stateful colour
 * filter, is mixed with the unfiltered noise, and is then spread over the channels according to
 * the style. Normalization comes last, over all channels together, so that their relation is kept.
 * The spectrum function feeds a short run from the same synthesizer to the analyzer and gathers
 * its bins into logarithmic bands. Equal specs give equal samples, because the randomness depends
 * on the seed alone.
 */
import type { DspModule } from '../../engine/dsp';
import { dbToGainFloored, type ReportProgress } from './tone';

export type NoiseColor = 'white' | 'pink' | 'brown' | 'grey';

/** The relation of the other channels to the first one. */
export type NoiseStyle = 'independent' | 'mono' | 'inverse' | 'spatial';

export interface NoiseSpec {
  readonly frames: number;
  readonly channels?: number;
  readonly rate?: number;
  readonly color?: NoiseColor;
  /** The share of coloured noise in the mix with white noise, from 0 to 1. */
  readonly intensity?: number;
  readonly volumeDb?: number;
  readonly style?: NoiseStyle;
  /** The delay of the second channel in microseconds, for the style "spatial". */
  readonly delayUs?: number;
  /** From -1 to 1, relative to the volume. */
  readonly dcOffset?: number;
  readonly seed?: number;
}

const reportFrames = 65536;

/** The pseudorandom number generator mulberry32. Returns numbers from 0 to 1. */
export function seededRandom(seed: number): () => number {
  // The state is an unsigned 32-bit integer. A seed of 0 becomes 1, so these two give the same
  // sequence.
  let state = seed >>> 0 || 1;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The shift by 0 makes the integer non-negative. Its largest value is 2 ** 32 - 1, so the
    // result stays below 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * Filters keep state between samples, so they must get the samples in order, and separate runs
 * need separate filters.
 */
type Filter = (white: number) => number;

/** Returns a filter that colours white noise. */
export function noiseColorFilter(color: NoiseColor): Filter {
  switch (color) {
    case 'pink':
      return pinkFilter();
    case 'brown': {
      let level = 0;
      return (white) => {
        // A leaky integrator. The division by 1.02 lets old input fade, so the level can't drift
        // away: with a constant input of 1 it settles at 1.
        level = (level + 0.02 * white) / 1.02;
        return 3.5 * level;
      };
    }
    case 'grey': {
      const pink = pinkFilter();
      const brown = noiseColorFilter('brown');
      let high = 0;
      let last = 0;
      return (white) => {
        // A simple high-pass filter: it follows differences between samples and decays under
        // constant input. It adds treble to the brown and pink parts.
        high = 0.6 * (high + white - last);
        last = white;
        return 0.55 * brown(white) + 0.25 * pink(white) + 0.35 * high;
      };
    }
    default:
      return (white) => white;
  }
}

/** Paul Kellet's refined pink filter: -3 dB per octave, within 0.05 dB from 10 Hz up. */
function pinkFilter(): Filter {
  let [b0, b1, b2, b3, b4, b5, b6] = [0, 0, 0, 0, 0, 0, 0];
  return (white) => {
    b0 = 0.99886 * b0 + 0.0555179 * white;
    b1 = 0.99332 * b1 + 0.0750759 * white;
    b2 = 0.969 * b2 + 0.153852 * white;
    b3 = 0.8665 * b3 + 0.3104856 * white;
    b4 = 0.55 * b4 + 0.5329522 * white;
    b5 = -0.7616 * b5 - 0.016898 * white;
    // `b6` still holds the share of the previous sample here, so it must be updated after the sum.
    const sum = b0 + b1 + b2 + b3 + b4 + b5 + b6 + 0.5362 * white;
    b6 = 0.115926 * white;
    return 0.11 * sum;
  };
}

/** Synthesizes noise, normalized to its volume. */
export function synthesizeNoise(spec: NoiseSpec, report?: ReportProgress): Float32Array<ArrayBuffer>[] {
  const { channels: count = 1, rate = 48000, color = 'white', volumeDb = -6, style = 'independent' } = spec;
  const { intensity = 1, delayUs = 0, dcOffset = 0, seed = 12345 } = spec;
  const frames = Math.max(0, Math.trunc(spec.frames));
  // One generator serves all runs. Independent channels differ because each run continues the
  // sequence where the last one ended.
  const random = seededRandom(seed);
  const share = color === 'white' ? 0 : Math.min(1, Math.max(0, intensity));
  const runs = style === 'independent' ? count : 1;
  let run = 0;
  const generateRun = (length: number) => {
    const filter = noiseColorFilter(color);
    const samples = new Float32Array(length);
    for (let i = 0; i < length; i++) {
      const white = 2 * random() - 1;
      samples[i] = share * filter(white) + (1 - share) * white;
      // Progress counts across the runs. Halfway through the second of two channels it is (1 +
      // 0.5) / 2 = 0.75.
      if (report && i % reportFrames === 0) report((run + i / length) / runs);
    }
    run++;
    return samples;
  };

  const channels: Float32Array<ArrayBuffer>[] = [];
  if (style === 'spatial' && count > 1) {
    const delay = Math.max(0, (delayUs * rate) / 1e6);
    // Extra noise before the start lets the delayed channels begin with sound instead of silence.
    // The additional frame is for the interpolation, which also reads the preceding sample.
    const preRoll = Math.ceil(delay) + 1;
    const long = generateRun(frames + preRoll);
    channels.push(long.slice(preRoll));
    while (channels.length < count) channels.push(delayed(long, preRoll, delay));
  } else {
    channels.push(generateRun(frames));
    while (channels.length < count) {
      if (style === 'independent') channels.push(generateRun(frames));
      else channels.push(style === 'inverse' ? channels[0].map((sample) => -sample) : channels[0].slice());
    }
  }
  normalizeLevel(channels, dbToGainFloored(volumeDb), Math.min(1, Math.max(-1, dcOffset)));
  return channels;
}

/**
 * Delays a run of noise by a fractional number of frames, with linear interpolation. The first `preRoll` frames are
 * dropped.
 */
function delayed(run: Float32Array, preRoll: number, delay: number): Float32Array<ArrayBuffer> {
  const whole = Math.floor(delay);
  const rest = delay - whole;
  return Float32Array.from({ length: run.length - preRoll }, (_, i) => {
    // For a delay of 14.4 frames, `preRoll` is 16 and `whole` is 14, so the first output is 0.6 *
    // run[2] + 0.4 * run[1]. That is position 1.6, which is 14.4 before the first channel's start
    // at 16.
    const at = preRoll + i - whole;
    return rest > 0 ? run[at] * (1 - rest) + run[at - 1] * rest : run[at];
  });
}

function normalizeLevel(channels: readonly Float32Array[], volume: number, offset: number): void {
  let peak = 0;
  for (const samples of channels) for (const sample of samples) peak = Math.max(peak, Math.abs(sample));
  const dc = offset * volume;
  // The noise gets the room that the offset leaves, so the sum stays within the volume. With a
  // volume of 0.5 and an offset of 0.5, the noise peaks at 0.25 around 0.25. Silent input stays at
  // 0, without an offset.
  const gain = peak > 0 ? (volume - Math.abs(dc)) / peak : 0;
  for (const samples of channels) {
    for (let i = 0; i < samples.length; i++) samples[i] = peak > 0 ? samples[i] * gain + dc : 0;
  }
}

export interface NoiseSpectrum {
  readonly freqs: Float64Array;
  /** In dB. The loudest band is at 0. */
  readonly db: Float64Array;
}

const spectrumSize = 2048;
const spectrumBlocks = 16;

/** The spectrum of noise in logarithmically spaced bands, from 20 Hz to half the sample rate. */
export function noiseSpectrum(
  dsp: DspModule,
  { color, intensity, rate = 48000 }: Pick<NoiseSpec, 'color' | 'intensity' | 'rate'>,
  bands = 160,
): NoiseSpectrum {
  // The colour filters work per sample and ignore the rate, so the rate matters just for the band
  // edges below. The fixed seed keeps the curve the same for equal settings.
  const [noise] = synthesizeNoise({
    frames: spectrumSize * spectrumBlocks,
    color,
    intensity,
    volumeDb: 0,
    seed: 99,
  });
  const analyzer = dsp.analyzer(spectrumSize);
  const levels = analyzer.average(noise, spectrumSize, spectrumBlocks);
  analyzer.free();
  const nyquist = rate / 2;
  const half = spectrumSize / 2;
  const edge = (band: number) => 20 * (nyquist / 20) ** (band / bands);
  const freqs = Float64Array.from({ length: bands }, (_, b) => Math.sqrt(edge(b) * edge(b + 1)));
  const db = Float64Array.from({ length: bands }, (_, b) => {
    // Bin 0, the constant part, is left out. Low bands are narrower than a bin, so neighbours can
    // share one: at 48 kHz a bin is 23.4 Hz wide, and the band from 20 to 20.9 Hz uses bin 1.
    const first = Math.max(1, Math.floor((edge(b) / nyquist) * half));
    const last = Math.max(first, Math.min(half, Math.ceil((edge(b + 1) / nyquist) * half)));
    let power = 0;
    for (let bin = first; bin <= last; bin++) power += 10 ** (levels[bin] / 10);
    // The mean over the bins, not the sum, keeps white noise flat although higher bands hold more
    // bins. The tiny addend prevents a logarithm of 0.
    return 10 * Math.log10(power / (last - first + 1) + 1e-20);
  });
  const top = Math.max(...db);
  return { freqs, db: db.map((level) => level - top) };
}
