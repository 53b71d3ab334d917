import { latin1Text } from '../formats/text';
import { BlockCollector } from './block-collector';
import { DecoderOutputs } from './decoder-outputs';
import {
  type DecodedRun,
  decoderPreRoll,
  durationOf,
  type PacketRun,
  type RunDecoder,
  timingTolerance,
} from './packet-run';

/** The number of packets to try in a run that fails to decode. If all of them fail, the whole run counts as damaged. */
const probes = 8;

interface RunAudio {
  readonly sampleRate: number;
  readonly channels: Float32Array<ArrayBuffer>[];
}

interface DecodedPart {
  readonly packets: PacketRun;
  readonly audio: RunAudio | null;
}

/**
 * Decodes by the browser's streaming decoder (WebCodecs), with a new one for each run, so that damage only affects the
 * damaged packets.
 */
export class BrowserDecoder implements RunDecoder {
  readonly #config: AudioDecoderConfig;

  constructor(config: AudioDecoderConfig) {
    this.#config = config;
  }

  async decode(preRoll: PacketRun, packets: PacketRun): Promise<DecodedRun> {
    const parts = await this.#decodeParts(preRoll, packets);
    const blocks = new BlockCollector();
    const sampleRate = parts.find((part) => part.audio)?.audio?.sampleRate ?? 0;
    const addSilence = (silent: PacketRun) => blocks.addSilence(Math.round(durationOf(silent) * sampleRate));
    for (const part of parts) {
      if (part.audio) blocks.add(part.audio.channels);
      else addSilence(part.packets);
    }
    return {
      sampleRate,
      blocks,
      damaged: parts.some((part) => !part.audio && !isEncoderDelay(part.packets)),
    };
  }

  /** Bisects a run that fails to decode, until only the damaged packets are left out. */
  async #decodeParts(preRoll: PacketRun, packets: PacketRun): Promise<DecodedPart[]> {
    const audio = await this.#decodeWhole(preRoll, packets);
    if (audio || packets.length === 1 || (await this.#isAllDamaged(packets))) return [{ packets, audio }];
    const middle = packets.length >> 1;
    const start = await this.#decodeParts(preRoll, packets.slice(0, middle));
    const lastDamaged = start.findLastIndex((part) => !part.audio);
    const intact = start.slice(lastDamaged + 1).flatMap((part) => part.packets);
    const nextPreRoll = decoderPreRoll(lastDamaged < 0 ? [...preRoll, ...intact] : intact);
    return [...start, ...(await this.#decodeParts(nextPreRoll, packets.slice(middle)))];
  }

  /**
   * Samples a long run to detect that all of it is damaged. Bisecting thousands of damaged packets would take minutes.
   */
  async #isAllDamaged(packets: PacketRun): Promise<boolean> {
    if (packets.length <= 2 * probes) return false;
    for (let probe = 0; probe < probes; probe++) {
      const at = Math.floor(((packets.length - 2) * probe) / (probes - 1));
      if (await this.#decodeWhole(packets.slice(at, at + 1), packets.slice(at + 1, at + 2))) return false;
    }
    return true;
  }

  /** Null: the decoder has failed, or silently dropped packets. */
  async #decodeWhole(preRoll: PacketRun, packets: PacketRun): Promise<RunAudio | null> {
    const input = [...preRoll, ...packets];
    const outputs = new DecoderOutputs(durationOf(input));
    const decoder = new AudioDecoder({ output: (data) => outputs.add(data), error: () => {} });
    try {
      decoder.configure(this.#config);
      // Timestamps start at 0: WebKit on Linux reverses audio with negative ones.
      const [{ timestamp: start }] = input;
      for (const { data, timestamp, duration } of input) {
        const times = {
          timestamp: Math.round((timestamp - start) * 1e6),
          duration: Math.round(duration * 1e6),
        };
        decoder.decode(
          new EncodedAudioChunk({ type: 'key', data: data as Uint8Array<ArrayBuffer>, ...times }),
        );
      }
      await decoder.flush();
      return dropPreRoll(outputs, input, packets);
    } catch {
      return null;
    } finally {
      if (decoder.state !== 'closed') decoder.close();
    }
  }
}

/** Chromium skips the first packet of FAAC, an AAC encoder, which contains its name and the encoder delay. */
function isEncoderDelay(packets: PacketRun): boolean {
  return packets.length === 1 && latin1Text(packets[0].data.subarray(0, 32)).includes('libfaac');
}

/** Returns the output for `packets` without the pre-roll. Null: a part is missing. */
function dropPreRoll(outputs: DecoderOutputs, input: PacketRun, packets: PacketRun): RunAudio | null {
  const { sampleRate, lengths, frames } = outputs;
  if (frames === 0) return null;
  const missing = input.length > lengths.length ? durationOf(input) - frames / sampleRate : 0;
  if (missing > timingTolerance) return null;
  const skipped =
    lengths.length === input.length
      ? lengths.slice(0, Math.max(0, input.length - packets.length)).reduce((sum, length) => sum + length, 0)
      : Math.max(0, frames - Math.round(durationOf(packets) * sampleRate));
  return { sampleRate, channels: outputs.channels.map((samples) => samples.subarray(skipped, frames)) };
}
