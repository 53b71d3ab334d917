import type { Marker } from '../core/documents/markers';
import type { Checkpoint } from '../core/yielder';
import { convertChannelCount, mixChannels, needsDownmix, type StereoMix } from './channels';
import { makeChannels } from './make-channels';
import { highestPeak } from './peaks';
import { type Dither, Quantizer } from './quantizer';
import { blockFrames, type SampleChannel } from './samples';
import type { AudioState } from './state';
import { moveTimeReference } from './time-reference';

/** The target format of a conversion. */
export interface ConversionTarget {
  rate: number;
  channels: number;
  /** 32 stands for floats. */
  bits: number;
}

export interface ConversionOptions extends ConversionTarget {
  mix?: StereoMix;
  dither?: Dither;
}

/** "48000 Hz, Stereo, 32-bit Float" */
export function sampleTypeText({ rate, channels, bits }: ConversionTarget): string {
  const layout = ['Mono', 'Stereo'][channels - 1] ?? `${channels} Channels`;
  return `${rate} Hz, ${layout}, ${bits === 32 ? '32-bit Float' : `${bits}-bit`}`;
}

/**
 * Converts the sample rate, the number of channels and the bit depth. Markers keep their times. Samples are only
 * requantized if needed, and not for a higher bit depth alone.
 */
export async function convertSampleType(
  state: AudioState,
  { rate, channels: count, bits, mix, dither }: ConversionOptions,
  resample: (channels: readonly SampleChannel[]) => Promise<readonly SampleChannel[]>,
  checkpoint: Checkpoint = () => {},
): Promise<AudioState> {
  const ratio = rate / state.sampleRate;
  const changesChannelCount = count !== state.channels.length;
  const requantizes = bits < 32 && (ratio !== 1 || changesChannelCount || bits < (state.bitDepth ?? 32));
  let channels = ratio === 1 ? state.channels : await resample(state.channels);
  let gain = 1;
  if (requantizes && count === 2 && needsDownmix(channels.length, count)) {
    // A downmix can exceed full scale, which integers can't represent.
    ({ channels } = await convertChannelCount({ channels }, count, checkpoint));
    gain = 1 / Math.max(1, highestPeak(channels, 0, channels[0].length));
  }
  if (changesChannelCount || requantizes) {
    const requantize = requantizes ? createRequantizer(bits, count, rate, dither) : null;
    const original = channels;
    const convert = (from: number, to: number) => {
      const samples = original.map((channel) => channel.toArray(from, to));
      if (gain < 1) for (const run of samples) for (let i = 0; i < run.length; i++) run[i] *= gain;
      const mixed = mixChannels(samples, count, mix);
      if (requantize) mixed.forEach(requantize);
      return mixed;
    };
    channels = await makeChannels(count, original[0].length, convert, checkpoint);
  }
  const scaleMarker = (marker: Marker) => ({
    ...marker,
    start: Math.round(marker.start * ratio),
    duration: Math.round(marker.duration * ratio),
  });
  const markers = ratio === 1 ? state.markers : state.markers.map(scaleMarker);
  const meta = moveTimeReference(state.meta, state.sampleRate, rate);
  return { ...state, sampleRate: rate, channels, markers, meta, bitDepth: bits };
}

/** Quantizes samples to a bit depth, and converts them back to floats. */
function createRequantizer(bits: number, channels: number, rate: number, dither?: Dither) {
  const quantizer = new Quantizer(bits, channels, dither, { rate });
  const integers = new Int32Array(blockFrames);
  return (samples: Float32Array, channel: number) => {
    quantizer.convert(channel, samples, samples.length, integers);
    for (let i = 0; i < samples.length; i++) samples[i] = integers[i] / quantizer.scale;
  };
}
