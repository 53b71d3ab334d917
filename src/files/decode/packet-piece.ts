import { BrowserDecoder } from './browser-packets';
import { openMp3Decoder } from './mp3-packets';
import { openOpusDecoder } from './opus-packets';
import { deserializeRun, type RunDecoder, type SerializedRun } from './packet-run';
import { openPcmDecoder } from './pcm-packets';
import type { DecodedPiece } from './piece-messages';
import { openVorbisDecoder } from './vorbis-packets';

/** A run of packets of a stream. */
export interface PacketPiece {
  readonly kind: 'packets';
  readonly config: AudioDecoderConfig;
  readonly run: SerializedRun;
  /** The number of packets at the start of the run that only serve as pre-roll. */
  readonly preRollPackets: number;
}

export async function decodePacketPiece({ config, run, preRollPackets }: PacketPiece): Promise<DecodedPiece> {
  const packets = deserializeRun(run);
  const decoder = openDecoder(config);
  const { sampleRate, blocks, damaged } = await decoder.decode(
    packets.slice(0, preRollPackets),
    packets.slice(preRollPackets),
  );
  return { sampleRate, segments: sampleRate > 0 ? blocks.finish() : [], damaged };
}

function openDecoder(config: AudioDecoderConfig): RunDecoder {
  if (config.codec === 'mp3') return openMp3Decoder(config);
  if (config.codec === 'opus') return openOpusDecoder(config);
  if (config.codec === 'vorbis') return openVorbisDecoder(config);
  return openPcmDecoder(config) ?? new BrowserDecoder(config);
}
