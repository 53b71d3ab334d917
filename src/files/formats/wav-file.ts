import type { SampleChannel } from '../../audio/samples';
import { ByteWriter } from './bytes';
import { buildCueChunks } from './cue-chunks';
import type { MarkerData } from './decoded-audio';
import { packFloats, packIntegers } from './pcm-packer';

const blockFrames = 65536;

interface WavFile {
  readonly sampleRate: number;
  /** All channels have the same length. */
  readonly channels: readonly (Float32Array | SampleChannel)[];
  readonly bitDepth?: 8 | 16 | 24 | 32;
  /** Only for 32 bits. */
  readonly float?: boolean;
  readonly markers?: readonly MarkerData[];
  readonly dither?: boolean;
}

/**
 * Builds a plain WAV file at once, for previews and internal use: below 4 GiB, and without tags. Exports use
 * `WavWriter`.
 */
export function writeWav(file: WavFile): Blob {
  const { sampleRate, channels, bitDepth = 16, markers = [] } = file;
  const { float = bitDepth === 32, dither = bitDepth < 24 } = file;
  const format = { bitDepth, float, littleEndian: true, unsigned8: true };
  const noise = dither ? ditherNoise(bitDepth === 16 ? 2 ** 15 : 2 ** 23) : () => 0;
  const frames = channels[0]?.length ?? 0;
  const dataBytes = (frames * channels.length * bitDepth) / 8;
  const pad = new Uint8Array(dataBytes % 2);
  const markerChunks = markers.length > 0 ? buildCueChunks(markers) : new Uint8Array();
  const trailerBytes = pad.length + markerChunks.length;
  const parts = [buildHeader(sampleRate, channels.length, format, dataBytes, trailerBytes)];
  for (let start = 0; start < frames; start += blockFrames) {
    const count = Math.min(blockFrames, frames - start);
    const block = channels.map((channel) => readBlock(channel, start, count));
    parts.push(
      float ? packFloats(block, count, true) : packIntegers(roundBlock(block, bitDepth, noise), format),
    );
  }
  return new Blob([...parts, pad, markerChunks], { type: 'audio/wav' });
}

/** Builds the header of a WAV file with 32-bit floats. */
export function floatWavHeader(
  sampleRate: number,
  channels: number,
  frames: number,
): Uint8Array<ArrayBuffer> {
  return buildHeader(sampleRate, channels, { bitDepth: 32, float: true }, frames * channels * 4, 0);
}

function buildHeader(
  sampleRate: number,
  channels: number,
  { bitDepth, float }: { bitDepth: number; float: boolean },
  dataBytes: number,
  trailerBytes: number,
): Uint8Array<ArrayBuffer> {
  const frameBytes = (channels * bitDepth) / 8;
  return new ByteWriter('little-endian')
    .name('RIFF')
    .u32(Math.min(0xffffffff, 36 + dataBytes + trailerBytes))
    .name('WAVEfmt ')
    .u32(16)
    .u16(float ? 3 : 1)
    .u16(channels)
    .u32(sampleRate)
    .u32(sampleRate * frameBytes)
    .u16(frameBytes)
    .u16(bitDepth)
    .name('data')
    .u32(Math.min(0xffffffff, dataBytes))
    .finish();
}

function readBlock(channel: Float32Array | SampleChannel, start: number, count: number): Float32Array {
  if (channel instanceof Float32Array) return channel.subarray(start, start + count);
  return channel.read(start, new Float32Array(count));
}

/** Quantizes and interleaves samples. Both 1 and -1 map to full scale. */
function roundBlock(block: readonly Float32Array[], bitDepth: number, noise: () => number): Int32Array {
  const integers = new Int32Array(block.length * (block[0]?.length ?? 0));
  const above = 2 ** (bitDepth - 1) - 1;
  const below = bitDepth === 8 ? above : above + 1;
  for (let i = 0, at = 0; at < integers.length; i++) {
    for (const samples of block) {
      const value = Math.min(1, Math.max(-1, samples[i] + noise()));
      integers[at++] = Math.round(value * (value < 0 ? below : above));
    }
  }
  return integers;
}

/** Triangular dither (TPDF) with a fixed seed, in the range of ±1 LSB. */
function ditherNoise(stepsToFullScale: number): () => number {
  let state = 22222;
  const draw = () => {
    state = (state * 1103515245 + 12345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
  return () => (draw() - draw()) / stepsToFullScale;
}
