/** What the compiled decoders have behind their types. */
interface Insides {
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
 * Lets a decoder hand over each packet's samples in the same arrays, which are good until the next one. By itself it
 * copies them twice into fresh memory, and that takes as long as decoding them.
 */
export function reuseOutput(decoder: object): void {
  const insides = decoder as Insides;
  const { buf } = insides._output;
  const { getDecodedAudioMultiChannel } = insides._WASMAudioDecoderCommon;
  const room = new Float32Array(buf.length);
  let filled = 0;
  buf.slice = (start = 0, end = buf.length) => {
    const copy = room.subarray(filled, filled + end - start);
    copy.set(buf.subarray(start, end));
    filled += copy.length;
    return copy;
  };
  insides._WASMAudioDecoderCommon = {
    getDecodedAudioMultiChannel(errors, parts, channels, samplesDecoded, sampleRate) {
      filled = 0;
      return parts.length === 1
        ? { errors, channelData: parts[0], samplesDecoded, sampleRate }
        : getDecodedAudioMultiChannel(errors, parts, channels, samplesDecoded, sampleRate);
    },
  };
}
