import { joinBytes } from './bytes';
import type { DecodedRun, PacketRun } from './packet-decoder';
import { bytesPerSample, decodePcm, frameCount, type SampleEncoding } from './pcm-reader';

/** How a film or Matroska file names uncompressed samples, such as "pcm-s24be" or "ulaw". */
const pcmCodec = /^(?:pcm-)?([usf]\d+|[ua]law)(be)?$/;

function encodingOf(codec: string): SampleEncoding | null {
  return (codec.match(pcmCodec)?.[1] ?? null) as SampleEncoding | null;
}

/** Null for a codec that compresses. */
export function describePcmCodec(codec: string): { bitDepth: number; float: boolean } | null {
  const encoding = encodingOf(codec);
  if (!encoding) return null;
  return {
    bitDepth: encoding.endsWith('law') ? 16 : 8 * bytesPerSample(encoding),
    float: encoding[0] === 'f',
  };
}

/** Reads samples that lie in packets as they are. Null for a codec that compresses. */
export function openPcmDecoder({ codec, numberOfChannels, sampleRate }: AudioDecoderConfig) {
  const encoding = encodingOf(codec);
  if (!encoding) return null;
  const layout = { encoding, littleEndian: !codec.endsWith('be'), channels: numberOfChannels, offset: 0 };
  return {
    async decode(packets: PacketRun): Promise<DecodedRun> {
      const bytes = joinBytes(packets.map(({ data }) => data));
      const frames = frameCount(bytes.length, encoding, numberOfChannels);
      return { sampleRate, channels: decodePcm(bytes, { ...layout, frames }), damaged: false };
    },
  };
}
