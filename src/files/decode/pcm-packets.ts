import { joinBytes } from '../formats/bytes';
import { bytesPerSample, decodePcm, frameCount, type SampleEncoding } from '../formats/pcm-reader';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';
import { SoundBlocks } from './sound-blocks';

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
export function openPcmDecoder({
  codec,
  numberOfChannels: channels,
  sampleRate,
}: AudioDecoderConfig): RunDecoder | null {
  const encoding = encodingOf(codec);
  if (!encoding) return null;
  const layout = { encoding, littleEndian: !codec.endsWith('be'), channels, offset: 0 };
  return {
    async decode(_, packets: PacketRun): Promise<DecodedRun> {
      const bytes = joinBytes(packets.map(({ data }) => data));
      const sound = new SoundBlocks();
      sound.add(decodePcm(bytes, { ...layout, frames: frameCount(bytes.length, encoding, channels) }));
      return { sampleRate, sound, damaged: false };
    },
  };
}
