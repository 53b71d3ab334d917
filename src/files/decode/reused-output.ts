/** Private members of the compiled decoders. */
interface DecoderInternals {
  readonly _output: { readonly buf: Float32Array<ArrayBuffer> };
  _WASMAudioDecoderCommon: { getDecodedAudioMultiChannel: Gather };
}

type Gather = (
  errors: unknown[],
  parts: Float32Array[][],
  channels: number,
  samplesDecoded: number,
  sampleRate: number,
) => object;

/**
 * Makes a decoder reuse its output arrays, which are then only valid until the next packet. By default, it copies them
 * twice into new arrays, which takes as long as decoding.
 */
export function reuseOutput(decoder: object): void {
  const internals = decoder as DecoderInternals;
  const { buf } = internals._output;
  const { getDecodedAudioMultiChannel } = internals._WASMAudioDecoderCommon;
  const output = new Float32Array(buf.length);
  let filled = 0;
  buf.slice = (start = 0, end = buf.length) => {
    const copy = output.subarray(filled, filled + end - start);
    copy.set(buf.subarray(start, end));
    filled += copy.length;
    return copy;
  };
  internals._WASMAudioDecoderCommon = {
    getDecodedAudioMultiChannel(errors, parts, channels, samplesDecoded, sampleRate) {
      filled = 0;
      return parts.length === 1
        ? { errors, channelData: parts[0], samplesDecoded, sampleRate }
        : getDecodedAudioMultiChannel(errors, parts, channels, samplesDecoded, sampleRate);
    },
  };
}
