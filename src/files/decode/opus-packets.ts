import { OpusDecoder } from 'opus-decoder';
import { opusGain, opusRate, readOpusLayout } from '../formats/opus-head';
import { BlockCollector } from './block-collector';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';
import { reuseOutput } from './reused-output';

export function openOpusDecoder({ description, numberOfChannels }: AudioDecoderConfig): RunDecoder {
  const head = description as Uint8Array | undefined;
  const layout = head ? readOpusLayout(head) : { channels: numberOfChannels };
  const gain = head ? opusGain(head) : 1;
  return {
    async decode(preRoll: PacketRun, packets: PacketRun): Promise<DecodedRun> {
      const decoder = new OpusDecoder(layout);
      await decoder.ready;
      reuseOutput(decoder);
      for (const { data } of preRoll) decodePacket(decoder, data);
      const blocks = new BlockCollector();
      let sampleRate = 0;
      let damaged = false;
      for (const { data, duration } of packets) {
        const channels = decodePacket(decoder, data);
        if (channels) {
          sampleRate = opusRate;
          if (gain !== 1)
            for (const samples of channels) samples.forEach((value, i) => (samples[i] = value * gain));
          blocks.add(channels);
        } else {
          damaged = true;
          blocks.addSilence(Math.round(duration * opusRate));
        }
      }
      decoder.free();
      return { sampleRate, blocks, damaged };
    },
  };
}

/** Null: an invalid packet. */
function decodePacket(decoder: OpusDecoder, data: Uint8Array): Float32Array[] | null {
  try {
    const { channelData, samplesDecoded } = decoder.decodeFrame(data);
    return samplesDecoded > 0 ? channelData : null;
  } catch {
    // The packet is too long.
    return null;
  }
}
