import { joinBytes } from '../formats/bytes';
import { bytesPerSample, decodePcm, frameCount, type SampleEncoding } from '../formats/pcm-reader';
import { BlockCollector } from './block-collector';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';

/** The codec names of uncompressed samples in MP4 and Matroska files, such as "pcm-s24be" or "ulaw". */
const pcmCodec = /^(?:pcm-)?([usf]\d+|[ua]law)(be)?$/;

function encodingOf(codec: string): SampleEncoding | null {
  return (codec.match(pcmCodec)?.[1] ?? null) as SampleEncoding | null;
}

/** Returns the sample format of a PCM codec. Null: a compressed codec. */
export function describePcmCodec(codec: string): { bitDepth: number; float: boolean } | null {
  const encoding = encodingOf(codec);
  if (!encoding) return null;
  return {
    bitDepth: encoding.endsWith('law') ? 16 : 8 * bytesPerSample(encoding),
    float: encoding[0] === 'f',
  };
}

/** Creates a decoder for PCM packets. Null: a compressed codec. */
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
      const blocks = new BlockCollector();
      blocks.add(decodePcm(bytes, { ...layout, frames: frameCount(bytes.length, encoding, channels) }));
      return { sampleRate, blocks, damaged: false };
    },
  };
}
