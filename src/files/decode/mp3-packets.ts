import { MPEGDecoder } from 'mpg123-decoder';
import { isInfoFrame } from '../formats/mp3-info-frame';
import { parseMpegFrameHeader } from '../formats/mpeg-frame';
import { readSideInfo } from '../formats/mpeg-side-info';
import { BlockCollector } from './block-collector';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';
import { reuseOutput } from './reused-output';

export function openMp3Decoder({ numberOfChannels, sampleRate: statedRate }: AudioDecoderConfig): RunDecoder {
  return {
    async decode(preRoll: PacketRun, packets: PacketRun): Promise<DecodedRun> {
      // Delay and padding are removed later, based on the whole file.
      const decoder = new MPEGDecoder({ enableGapless: false });
      await decoder.ready;
      reuseOutput(decoder);
      const filter = new DamageFilter(preRoll.length > 0 ? 0 : Number.POSITIVE_INFINITY);
      for (const { data } of preRoll) decoder.decode(filter.apply(data));
      const blocks = new BlockCollector();
      let sampleRate = 0;
      let damaged = false;
      for (const { data, duration } of packets) {
        const decoded = decoder.decode(filter.apply(data));
        damaged ||= filter.isSilenced;
        if (decoded.samplesDecoded > 0) {
          sampleRate ||= decoded.sampleRate;
          // The decoder converts mono to stereo.
          blocks.add(decoded.channelData.slice(0, numberOfChannels));
        } else {
          // The decoder skips Info frames, which mkvmerge keeps as a packet.
          damaged ||= !isInfoFrame(data);
          blocks.addSilence(Math.round(duration * statedRate));
        }
      }
      decoder.free();
      return { sampleRate, blocks, damaged };
    },
  };
}

/**
 * Silences packets with damaged side information, and those whose main data starts in a damaged packet, which would
 * produce loud noise. Does the same at the start of a run within a stream: decoders skip packets whose main data is
 * incomplete, and the output would then differ from decoding in one pass.
 */
class DamageFilter {
  /** Whether the last packet was silenced. */
  isSilenced = false;
  /** The bytes of main data since the last damaged packet, which the bit reservoir can refer to. */
  #reservoirBytes: number;

  constructor(reservoirBytes: number) {
    this.#reservoirBytes = reservoirBytes;
  }

  apply(packet: Uint8Array): Uint8Array {
    const frame = parseMpegFrameHeader(packet, 0);
    // Another MPEG layer, which has no such side information.
    if (!frame) return packet;
    const info = readSideInfo(packet, frame);
    this.isSilenced = !info || info.mainDataBegin > this.#reservoirBytes;
    this.#reservoirBytes = info ? this.#reservoirBytes + packet.length - info.end : 0;
    if (!this.isSilenced) return packet;
    // Keeps the main data, which later packets may refer to.
    return info ? packet.slice().fill(0, info.start, info.end) : packet.slice().fill(0, 4);
  }
}
