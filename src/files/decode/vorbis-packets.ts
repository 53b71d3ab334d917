import { OggVorbisDecoder } from '@wasm-audio-decoders/ogg-vorbis';
import { sortXiphChannels } from '../formats/xiph-channels';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';
import { SoundBlocks } from './sound-blocks';

/**
 * Browsers decode Vorbis, too, but Chromium garbles more than two channels, Firefox leaves them in another order, and
 * WebKit on Linux crashes over them.
 */
export function openVorbisDecoder({ description, sampleRate }: AudioDecoderConfig): RunDecoder {
  const headers = readHeaders(description as Uint8Array);
  return {
    async decode(before: PacketRun, packets: PacketRun): Promise<DecodedRun> {
      const decoder = new OggVorbisDecoder();
      await decoder.ready;
      const packetDecoder = (decoder as unknown as Insides)._decoder;
      for (const header of headers) packetDecoder.sendSetupHeader(header);
      packetDecoder.initDsp();
      const decode = ({ data }: PacketRun[number]) =>
        data.length > mostBytes ? unreadable : packetDecoder.decodePackets([data]);
      before.forEach(decode);
      const sound = new SoundBlocks();
      let damaged = false;
      for (const packet of packets) {
        const { channelData, samplesDecoded, errors } = decode(packet);
        damaged ||= errors.length > 0;
        if (samplesDecoded > 0 && errors.length === 0) sound.add(sortXiphChannels(channelData));
        // There is no sound in the first packet that a decoder hears.
        else sound.addSilence(samplesDecoded || Math.round(packet.duration * sampleRate));
      }
      decoder.free();
      return { sampleRate, sound, damaged };
    },
  };
}

/** What the decoder has room for. Only damage makes a packet longer. */
const mostBytes = 2 ** 17;
const unreadable: DecodedPackets = { channelData: [], samplesDecoded: 0, errors: ['too long'] };

/** What the compiled decoder has behind its types, which know of whole Ogg files only. */
interface Insides {
  readonly _decoder: {
    sendSetupHeader(packet: Uint8Array): void;
    initDsp(): void;
    decodePackets(packets: readonly Uint8Array[]): DecodedPackets;
  };
}

interface DecodedPackets {
  readonly channelData: readonly Float32Array[];
  readonly samplesDecoded: number;
  /** With one, the sound is that of an earlier packet. */
  readonly errors: readonly unknown[];
}

/** The first and the last of the three packets that describe a stream. Between them lie its tags. */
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
