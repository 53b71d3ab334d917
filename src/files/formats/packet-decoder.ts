import type { EncodedPacket } from 'mediabunny';
import { DecoderOutputs } from './decoder-outputs';
import { withoutPreSkip } from './opus-head';

/** Packets of a stream in play order, each beginning where the one before ends. Never empty. */
export type PacketRun = readonly EncodedPacket[];

export interface Sound {
  /** For some streams this is twice the rate that they state. */
  readonly sampleRate: number;
  readonly channels: Float32Array<ArrayBuffer>[];
}

export interface DecodedRun extends Sound {
  /** Whether some of it could not be decoded, and is silent. */
  readonly damaged: boolean;
}

/** What a decoder must have heard before it gives the very samples that it would give after all that came before. */
const warmUpSeconds = 1;

/** In seconds: less than all but the shortest packets last, and more than rounded time stamps are off. */
export const timingTolerance = 0.005;

/**
 * Decodes one run of packets after another with the browser's streaming decoder. Each run gets a decoder of its own,
 * so that a damaged packet costs its own place and no other.
 */
export class PacketDecoder {
  readonly #config: AudioDecoderConfig;
  /** The sound packets right before the next run. */
  #before: PacketRun = [];

  constructor(config: AudioDecoderConfig) {
    this.#config = keepLeadIn(config);
  }

  get #isVorbis(): boolean {
    return this.#config.codec === 'vorbis';
  }

  /** Null when nothing in the run can be decoded. Runs may be asked for while others are still being decoded. */
  async decode(run: PacketRun, follows: boolean): Promise<DecodedRun | null> {
    const before = follows ? this.#before : [];
    this.#before = lastSecond(run);
    const pieces = await this.#decodeParts(before, run);
    const first = pieces.find((piece) => piece.sound)?.sound;
    if (!first) return null;
    const { sampleRate } = first;
    const sounds = pieces.map(({ packets, sound }) => sound?.channels ?? silenceOf(packets, first));
    // Vorbis has no sound in the first packet that its decoder hears.
    if (this.#isVorbis && before.length === 0 && pieces[0].sound) sounds.unshift(silenceOf([run[0]], first));
    return {
      sampleRate,
      channels: first.channels.map((_, i) =>
        joinSamples(sounds.map((channels) => channels[i] ?? channels[0])),
      ),
      damaged: pieces.some(({ sound }) => !sound),
    };
  }

  /** Halves a run that does not decode, until only the damaged packets are without sound. */
  async #decodeParts(before: PacketRun, packets: PacketRun): Promise<DecodedPart[]> {
    const sound = await this.#decodeWhole(before, packets);
    if (sound || packets.length === 1) return [{ packets, sound }];
    const middle = packets.length >> 1;
    const start = await this.#decodeParts(before, packets.slice(0, middle));
    const lastDamaged = start.findLastIndex((part) => !part.sound);
    const sane = start.slice(lastDamaged + 1).flatMap((part) => part.packets);
    const warmUp = lastSecond(lastDamaged < 0 ? [...before, ...sane] : sane);
    const rest = packets.slice(middle);
    if (!this.#isVorbis || warmUp.length > 0) return [...start, ...(await this.#decodeParts(warmUp, rest))];
    // The first packet after a damaged one has no sound either, but wakes the decoder.
    const [silent, ...others] = rest;
    const sounding = others.length > 0 ? await this.#decodeParts([silent], others) : [];
    return [...start, { packets: [silent], sound: null }, ...sounding];
  }

  /** Null when the decoder stumbles, or drops packets without a word. */
  async #decodeWhole(before: PacketRun, packets: PacketRun): Promise<Sound | null> {
    const heard = [...before, ...packets];
    const outputs = new DecoderOutputs(durationOf(heard));
    const decoder = new AudioDecoder({ output: (data) => outputs.add(data), error: () => {} });
    try {
      decoder.configure(this.#config);
      for (const packet of heard) decoder.decode(packet.toEncodedAudioChunk());
      await decoder.flush();
      return takeSound(outputs, this.#isVorbis ? heard.slice(1) : heard, packets);
    } catch {
      return null;
    } finally {
      if (decoder.state !== 'closed') decoder.close();
    }
  }
}

interface DecodedPart {
  readonly packets: PacketRun;
  readonly sound: Sound | null;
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

function joinSamples(parts: readonly Float32Array<ArrayBuffer>[]): Float32Array<ArrayBuffer> {
  if (parts.length === 1) return parts[0];
  const joined = new Float32Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}

function silenceOf(packets: PacketRun, { sampleRate, channels }: Sound): Float32Array<ArrayBuffer>[] {
  const frames = Math.round(durationOf(packets) * sampleRate);
  return channels.map(() => new Float32Array(frames));
}

/** In seconds. */
export function durationOf(packets: PacketRun): number {
  const last = packets[packets.length - 1];
  return last.timestamp + last.duration - packets[0].timestamp;
}

function lastSecond(packets: PacketRun): PacketRun {
  const end = packets.at(-1)?.timestamp ?? 0;
  return packets.slice(packets.findIndex(({ timestamp }) => timestamp > end - warmUpSeconds));
}

/** The time stamps say already where the sound of an Opus stream begins. */
function keepLeadIn(config: AudioDecoderConfig): AudioDecoderConfig {
  if (config.codec !== 'opus' || !config.description) return config;
  return { ...config, description: withoutPreSkip(config.description as Uint8Array<ArrayBuffer>) };
}
