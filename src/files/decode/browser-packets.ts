import { DecoderOutputs } from './decoder-outputs';
import {
  type DecodedRun,
  durationOf,
  type PacketRun,
  type RunDecoder,
  timingTolerance,
  warmUpOf,
} from './packet-run';
import { SoundBlocks } from './sound-blocks';

/** So many packets are tried of a run that does not decode: where none of them does, the run counts as lost. */
const probes = 8;

interface Sound {
  readonly sampleRate: number;
  readonly channels: Float32Array<ArrayBuffer>[];
}

interface DecodedPart {
  readonly packets: PacketRun;
  readonly sound: Sound | null;
}

/**
 * Decodes with the browser's streaming decoder. Each run gets one of its own, so that a damaged packet costs its own
 * place and no other.
 */
export class BrowserDecoder implements RunDecoder {
  readonly #config: AudioDecoderConfig;

  constructor(config: AudioDecoderConfig) {
    this.#config = config;
  }

  async decode(before: PacketRun, packets: PacketRun): Promise<DecodedRun> {
    const parts = await this.#decodeParts(before, packets);
    const sound = new SoundBlocks();
    const sampleRate = parts.find((part) => part.sound)?.sound?.sampleRate ?? 0;
    const addSilence = (silent: PacketRun) => sound.addSilence(Math.round(durationOf(silent) * sampleRate));
    for (const part of parts) {
      if (part.sound) sound.add(part.sound.channels);
      else addSilence(part.packets);
    }
    return { sampleRate, sound, damaged: parts.some((part) => !part.sound) };
  }

  /** Halves a run that does not decode, until only the damaged packets are without sound. */
  async #decodeParts(before: PacketRun, packets: PacketRun): Promise<DecodedPart[]> {
    const sound = await this.#decodeWhole(before, packets);
    if (sound || packets.length === 1 || (await this.#isLost(packets))) return [{ packets, sound }];
    const middle = packets.length >> 1;
    const start = await this.#decodeParts(before, packets.slice(0, middle));
    const lastDamaged = start.findLastIndex((part) => !part.sound);
    const sane = start.slice(lastDamaged + 1).flatMap((part) => part.packets);
    const warmUp = warmUpOf(lastDamaged < 0 ? [...before, ...sane] : sane);
    return [...start, ...(await this.#decodeParts(warmUp, packets.slice(middle)))];
  }

  /** To find each packet that fails among thousands would take minutes. */
  async #isLost(packets: PacketRun): Promise<boolean> {
    if (packets.length <= 2 * probes) return false;
    for (let probe = 0; probe < probes; probe++) {
      const at = Math.floor(((packets.length - 2) * probe) / (probes - 1));
      if (await this.#decodeWhole(packets.slice(at, at + 1), packets.slice(at + 1, at + 2))) return false;
    }
    return true;
  }

  /** Null when the decoder stumbles, or drops packets without a word. */
  async #decodeWhole(before: PacketRun, packets: PacketRun): Promise<Sound | null> {
    const heard = [...before, ...packets];
    const outputs = new DecoderOutputs(durationOf(heard));
    const decoder = new AudioDecoder({ output: (data) => outputs.add(data), error: () => {} });
    try {
      decoder.configure(this.#config);
      // From 0 on: sound that begins before it comes out backwards in WebKit on Linux.
      const [{ timestamp: start }] = heard;
      for (const { data, timestamp, duration } of heard) {
        const times = {
          timestamp: Math.round((timestamp - start) * 1e6),
          duration: Math.round(duration * 1e6),
        };
        decoder.decode(
          new EncodedAudioChunk({ type: 'key', data: data as Uint8Array<ArrayBuffer>, ...times }),
        );
      }
      await decoder.flush();
      return takeSound(outputs, heard, packets);
    } catch {
      return null;
    } finally {
      if (decoder.state !== 'closed') decoder.close();
    }
  }
}

/** What the decoder gave for `packets`, the last of those that it heard. Null where some of it is missing. */
function takeSound(outputs: DecoderOutputs, heard: PacketRun, packets: PacketRun): Sound | null {
  const { sampleRate, lengths, frames } = outputs;
  if (frames === 0) return null;
  const missing = heard.length > lengths.length ? durationOf(heard) - frames / sampleRate : 0;
  if (missing > timingTolerance) return null;
  const skipped =
    lengths.length === heard.length
      ? lengths.slice(0, Math.max(0, heard.length - packets.length)).reduce((sum, length) => sum + length, 0)
      : Math.max(0, frames - Math.round(durationOf(packets) * sampleRate));
  return { sampleRate, channels: outputs.channels.map((samples) => samples.subarray(skipped, frames)) };
}
