import { MPEGDecoder } from 'mpg123-decoder';
import { parseMpegFrameHeader } from '../formats/mpeg-frame';
import { readSideInfo } from '../formats/mpeg-side-info';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';
import { reuseOutput } from './reused-output';
import { SoundBlocks } from './sound-blocks';

export function openMp3Decoder({ numberOfChannels, sampleRate: statedRate }: AudioDecoderConfig): RunDecoder {
  return {
    async decode(before: PacketRun, packets: PacketRun): Promise<DecodedRun> {
      // The file says which samples are only there to fill its packets.
      const decoder = new MPEGDecoder({ enableGapless: false });
      await decoder.ready;
      reuseOutput(decoder);
      const filter = new DamageFilter(before.length > 0 ? 0 : Number.POSITIVE_INFINITY);
      for (const { data } of before) decoder.decode(filter.pass(data));
      const sound = new SoundBlocks();
      let sampleRate = 0;
      let damaged = false;
      for (const { data, duration } of packets) {
        const decoded = decoder.decode(filter.pass(data));
        damaged ||= filter.isSilenced;
        if (decoded.samplesDecoded > 0) {
          sampleRate ||= decoded.sampleRate;
          // It makes two channels of one.
          sound.add(decoded.channelData.slice(0, numberOfChannels));
        } else {
          damaged = true;
          sound.addSilence(Math.round(duration * statedRate));
        }
      }
      decoder.free();
      return { sampleRate, sound, damaged };
    },
  };
}

/**
 * Silences packets that are damaged behind their headers, and those whose sound begins in them: it would be a bang. Also
 * where a run begins in the middle of a stream, since decoders skip packets whose beginning is missing, and then give
 * other samples than in one pass.
 */
class DamageFilter {
  /** Whether the last packet was one of those. */
  isSilenced = false;
  /** The room for sound since the last damaged packet, in bytes. */
  #soundRoom: number;

  constructor(soundRoom: number) {
    this.#soundRoom = soundRoom;
  }

  pass(packet: Uint8Array): Uint8Array {
    const frame = parseMpegFrameHeader(packet, 0);
    // Of another layer, whose packets have no such info.
    if (!frame) return packet;
    const info = readSideInfo(packet, frame);
    this.isSilenced = !info || info.mainDataBegin > this.#soundRoom;
    this.#soundRoom = info ? this.#soundRoom + packet.length - info.end : 0;
    if (!this.isSilenced) return packet;
    // What it holds for the packets that follow stays.
    return info ? packet.slice().fill(0, info.start, info.end) : packet.slice().fill(0, 4);
  }
}
