import { isWebKitOnLinux } from './webkit-on-linux';

/** Seconds by which the output may exceed the duration of the packets. */
const extraSeconds = 1;

/** A limit for damaged packets with wrong durations. */
const maxSeconds = 60;

/**
 * Collects the output of a decoder. Copies and closes each `AudioData` immediately, because browsers decode several
 * times slower while these are held.
 */
export class DecoderOutputs {
  readonly #seconds: number;
  /** Preallocated, so longer than `frames`. */
  channels: Float32Array<ArrayBuffer>[] = [];
  /** The length of each output in frames. */
  readonly lengths: number[] = [];
  frames = 0;
  sampleRate = 0;

  constructor(seconds: number) {
    this.#seconds = Math.min(seconds, maxSeconds) + extraSeconds;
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
 * Copies the samples of each channel. Interleaved ones are deinterleaved here, which is faster than letting the browser
 * do it, and WebKit on Linux crashes when a single channel is requested.
 */
function copyPiece(piece: AudioData, channels: readonly Float32Array[]): void {
  const { format, numberOfChannels, numberOfFrames } = piece;
  const isInteger = format === 's32';
  if (!isInteger && format !== 'f32' && !isWebKitOnLinux) {
    for (const [channel, samples] of channels.entries()) {
      const planeIndex = Math.min(channel, numberOfChannels - 1);
      piece.copyTo(samples, { planeIndex, format: 'f32-planar' });
    }
    return;
  }
  const interleaved = new (isInteger ? Int32Array : Float32Array)(numberOfFrames * numberOfChannels);
  piece.copyTo(interleaved, { planeIndex: 0, ...(isWebKitOnLinux && !isInteger && { format: 'f32' }) });
  const scale = isInteger ? 2 ** -31 : 1;
  for (const [channel, samples] of channels.entries()) {
    let at = Math.min(channel, numberOfChannels - 1);
    for (let i = 0; i < numberOfFrames; i++, at += numberOfChannels) samples[i] = interleaved[at] * scale;
  }
}
