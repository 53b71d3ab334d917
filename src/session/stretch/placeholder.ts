import { blockFrames, SampleBlock, SampleChannel } from '../../audio/samples';

const noSamples = new Float32Array();

/** A lazily computed block of samples. */
class LazyBlock implements SampleBlock {
  readonly id = new SampleBlock(noSamples).id;
  peaks: SampleBlock['peaks'] = null;
  #make: (() => Float32Array) | null;
  #data = noSamples as Float32Array;

  constructor(make: () => Float32Array) {
    this.#make = make;
  }

  get data(): Float32Array {
    if (this.#make) this.#data = this.#make();
    this.#make = null;
    return this.#data;
  }
}

/**
 * Resamples a channel to another length by linear interpolation, which also changes its pitch. Lazy: samples are
 * computed when they are drawn or played.
 */
export function linearResample(channel: SampleChannel, length: number): SampleChannel {
  if (channel.length === 0) return SampleChannel.silence(length);
  const step = length > 1 ? (channel.length - 1) / (length - 1) : 0;
  const pieces = Array.from({ length: Math.ceil(length / blockFrames) }, (_, i) => {
    const start = i * blockFrames;
    const count = Math.min(blockFrames, length - start);
    return {
      block: new LazyBlock(() => interpolate(channel, start * step, step, count)),
      offset: 0,
      length: count,
    };
  });
  return new SampleChannel(pieces);
}

function interpolate(channel: SampleChannel, start: number, step: number, count: number): Float32Array {
  const first = Math.floor(start);
  const samples = channel.toArray(first, Math.floor(start + (count - 1) * step) + 2);
  return Float32Array.from({ length: count }, (_, i) => {
    const at = start + i * step - first;
    const before = Math.floor(at);
    return samples[before] + (at - before) * (samples[before + 1] - samples[before]);
  });
}
