import { isWebKitOnLinux } from './webkit-on-linux';

/** Seconds by which a decoder may give more than its packets last. */
const spareSeconds = 1;

/** Packets that claim to last longer are damaged. */
const mostSeconds = 60;

/**
 * Gathers what a decoder gives. Each piece is copied and released as it comes: browsers decode several times slower
 * while their pieces are held.
 */
export class DecoderOutputs {
  readonly #seconds: number;
  /** Longer than what they hold. */
  channels: Float32Array<ArrayBuffer>[] = [];
  /** Of every piece, in frames. */
  readonly lengths: number[] = [];
  frames = 0;
  sampleRate = 0;

  constructor(seconds: number) {
    this.#seconds = Math.min(seconds, mostSeconds) + spareSeconds;
  }

  add(piece: AudioData): void {
    const { numberOfFrames, numberOfChannels } = piece;
    const end = this.frames + numberOfFrames;
    if (this.lengths.length === 0) {
      this.sampleRate = piece.sampleRate;
      const length = Math.max(numberOfFrames, Math.ceil(this.#seconds * piece.sampleRate));
      this.channels = Array.from({ length: numberOfChannels }, () => new Float32Array(length));
    } else if (end > this.channels[0].length) {
      this.channels = this.channels.map((samples) => enlarge(samples, 2 * end));
    }
    copyPiece(
      piece,
      this.channels.map((samples) => samples.subarray(this.frames, end)),
    );
    piece.close();
    this.lengths.push(numberOfFrames);
    this.frames = end;
  }
}

function enlarge(samples: Float32Array<ArrayBuffer>, length: number): Float32Array<ArrayBuffer> {
  const larger = new Float32Array(length);
  larger.set(samples);
  return larger;
}

/**
 * Browsers take longer to sort samples into channels than this does. WebKit on Linux even crashes when it is asked for a
 * single channel.
 */
function copyPiece(piece: AudioData, channels: readonly Float32Array[]): void {
  const { format, numberOfChannels, numberOfFrames } = piece;
  const isWhole = format === 's32';
  if (!isWhole && format !== 'f32' && !isWebKitOnLinux) {
    for (const [channel, samples] of channels.entries()) {
      const planeIndex = Math.min(channel, numberOfChannels - 1);
      piece.copyTo(samples, { planeIndex, format: 'f32-planar' });
    }
    return;
  }
  const interleaved = new (isWhole ? Int32Array : Float32Array)(numberOfFrames * numberOfChannels);
  piece.copyTo(interleaved, { planeIndex: 0, ...(isWebKitOnLinux && !isWhole && { format: 'f32' }) });
  const scale = isWhole ? 2 ** -31 : 1;
  for (const [channel, samples] of channels.entries()) {
    let at = Math.min(channel, numberOfChannels - 1);
    for (let i = 0; i < numberOfFrames; i++, at += numberOfChannels) samples[i] = interleaved[at] * scale;
  }
}
