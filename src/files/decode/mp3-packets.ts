import { MPEGDecoder } from 'mpg123-decoder';
import type { DecodedRun, PacketRun, RunDecoder } from './packet-run';
import { SoundBlocks } from './sound-blocks';

export function openMp3Decoder({ numberOfChannels, sampleRate: statedRate }: AudioDecoderConfig): RunDecoder {
  return {
    async decode(before: PacketRun, packets: PacketRun): Promise<DecodedRun> {
      // The file says which samples are only there to fill its packets.
      const decoder = new MPEGDecoder({ enableGapless: false });
      await decoder.ready;
      for (const { data } of before) decoder.decode(data);
      const sound = new SoundBlocks();
      let sampleRate = 0;
      let damaged = false;
      for (const { data, duration } of packets) {
        const decoded = decoder.decode(data);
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
