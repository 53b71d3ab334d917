import { OggVorbisDecoder } from '@wasm-audio-decoders/ogg-vorbis';
import { sortXiphChannels } from '../formats/xiph-channels';
import { BlockCollector } from './block-collector';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';

/**
 * Replaces the browser's decoder: for more than two channels, Chromium produces noise, Firefox returns the wrong order,
 * and WebKit on Linux crashes.
 */
export function openVorbisDecoder({ description, sampleRate }: AudioDecoderConfig): RunDecoder {
  const headers = readHeaders(description as Uint8Array);
  return {
    async decode(preRoll: PacketRun, packets: PacketRun): Promise<DecodedRun> {
      const decoder = new OggVorbisDecoder();
      await decoder.ready;
      const packetDecoder = (decoder as unknown as DecoderInternals)._decoder;
      for (const header of headers) packetDecoder.sendSetupHeader(header);
      packetDecoder.initDsp();
      const decode = ({ data }: PacketRun[number]) =>
        data.length > maxPacketBytes ? unreadable : packetDecoder.decodePackets([data]);
      preRoll.forEach(decode);
      const blocks = new BlockCollector();
      let damaged = false;
      for (const packet of packets) {
        const { channelData, samplesDecoded, errors } = decode(packet);
        damaged ||= errors.length > 0;
        if (samplesDecoded > 0 && errors.length === 0) blocks.add(sortXiphChannels(channelData));
        // The first packet of a decoder produces no output.
        else blocks.addSilence(samplesDecoded || Math.round(packet.duration * sampleRate));
      }
      decoder.free();
      return { sampleRate, blocks, damaged };
    },
  };
}

/** The size of the decoder's input buffer. Only damaged packets are longer. */
const maxPacketBytes = 2 ** 17;
const unreadable: DecodedPackets = { channelData: [], samplesDecoded: 0, errors: ['too long'] };

/** Private members of the compiled decoder, whose public interface only accepts whole Ogg files. */
interface DecoderInternals {
  readonly _decoder: {
    sendSetupHeader(packet: Uint8Array): void;
    initDsp(): void;
    decodePackets(packets: readonly Uint8Array[]): DecodedPackets;
  };
}

interface DecodedPackets {
  readonly channelData: readonly Float32Array[];
  readonly samplesDecoded: number;
  /** If there are errors, the samples are those of an earlier packet. */
  readonly errors: readonly unknown[];
}

/** Returns the first and third header packet of a stream. The second one contains the tags. */
function readHeaders(description: Uint8Array): Uint8Array[] {
  let at = 1;
  const sizes = [0, 0].map(() => {
    let size = 0;
    do size += description[at];
    while (description[at++] === 255);
    return size;
  });
  const tagsAt = at + sizes[0];
  return [description.subarray(at, tagsAt), description.subarray(tagsAt + sizes[1])];
}
