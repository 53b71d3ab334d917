import { BrowserDecoder } from './browser-packets';
import { openMp3Decoder } from './mp3-packets';
import { openOpusDecoder } from './opus-packets';
import { type PackedRun, type RunDecoder, unpackRun } from './packet-run';
import { openPcmDecoder } from './pcm-packets';
import type { DecodedPiece } from './piece-messages';
import { openVorbisDecoder } from './vorbis-packets';

/** A run of packets of a stream. */
export interface PacketPiece {
  readonly kind: 'packets';
  readonly config: AudioDecoderConfig;
  readonly run: PackedRun;
  /** How many packets the run begins with that are not part of the piece. */
  readonly warmUp: number;
}

export async function decodePacketPiece({ config, run, warmUp }: PacketPiece): Promise<DecodedPiece> {
  const packets = unpackRun(run);
  const decoder = openDecoder(config);
  const { sampleRate, sound, damaged } = await decoder.decode(
    packets.slice(0, warmUp),
    packets.slice(warmUp),
  );
  return { sampleRate, segments: sampleRate > 0 ? sound.finish() : [], damaged };
}

function openDecoder(config: AudioDecoderConfig): RunDecoder {
  if (config.codec === 'mp3') return openMp3Decoder(config);
  if (config.codec === 'opus') return openOpusDecoder(config);
  if (config.codec === 'vorbis') return openVorbisDecoder(config);
  return openPcmDecoder(config) ?? new BrowserDecoder(config);
}
