import { aacPacketFrames, aacSampleRates } from './aac';

/** The header of an MP3 frame. */
export interface MpegFrame {
  readonly version: 1 | 2 | 2.5;
  /** In kbit/s. */
  readonly bitrate: number;
  readonly sampleRate: number;
  readonly channels: 1 | 2;
  /** In bytes, including the header. */
  readonly length: number;
  readonly samples: number;
}

const versions = [2.5, null, 2, 1] as const;
const layerThree = 1;
const mpeg1Bitrates = [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320];
const mpeg2Bitrates = [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160];
const sampleRates = [44100, 48000, 32000];

/** Parses an MP3 frame header. Null: not a valid one. */
export function parseMpegFrameHeader(bytes: Uint8Array, at: number): MpegFrame | null {
  if (at + 4 > bytes.length || bytes[at] !== 0xff || bytes[at + 1] < 0xe0) return null;
  const version = versions[(bytes[at + 1] >> 3) & 3];
  const layer = (bytes[at + 1] >> 1) & 3;
  if (!version || layer !== layerThree) return null;
  const bitrate = (version === 1 ? mpeg1Bitrates : mpeg2Bitrates)[(bytes[at + 2] >> 4) - 1];
  const mpeg1Rate = sampleRates[(bytes[at + 2] >> 2) & 3];
  if (!bitrate || !mpeg1Rate) return null;
  const sampleRate = mpeg1Rate / { 1: 1, 2: 2, 2.5: 4 }[version];
  const samples = version === 1 ? 1152 : 576;
  const padding = (bytes[at + 2] >> 1) & 1;
  return {
    version,
    bitrate,
    sampleRate,
    channels: bytes[at + 3] >> 6 === 3 ? 1 : 2,
    length: Math.floor(((samples / 8) * bitrate * 1000) / sampleRate) + padding,
    samples,
  };
}

/** The common properties of MP3 and AAC frames. */
type StreamFrame = Pick<MpegFrame, 'sampleRate' | 'length' | 'samples'>;

type FrameParser<Frame = StreamFrame> = (bytes: Uint8Array, at: number) => Frame | null;

/** Parses the header of an ADTS frame, as in plain AAC streams. */
function parseAdtsHeader(bytes: Uint8Array, at: number): StreamFrame | null {
  if (at + 7 > bytes.length || bytes[at] !== 0xff || (bytes[at + 1] & 0xf6) !== 0xf0) return null;
  const sampleRate = aacSampleRates[(bytes[at + 2] >> 2) & 15];
  const length = ((bytes[at + 3] & 3) << 11) | (bytes[at + 4] << 3) | (bytes[at + 5] >> 5);
  return sampleRate && length > 7 ? { sampleRate, length, samples: aacPacketFrames } : null;
}

/**
 * Finds the first frame from `start` on that is followed by another one of the same sample rate. A single header proves
 * nothing, since random bytes often match.
 */
export function findFrame<Frame extends StreamFrame>(
  bytes: Uint8Array,
  start: number,
  searchBytes: number,
  parse: FrameParser<Frame>,
): { readonly at: number; readonly frame: Frame } | null {
  const end = Math.min(bytes.length, start + searchBytes);
  for (let at = start; at < end; at++) {
    const frame = parse(bytes, at);
    if (!frame) continue;
    const left = bytes.length - at - frame.length;
    const isLast = left >= 0 && left < 4;
    if (isLast || parse(bytes, at + frame.length)?.sampleRate === frame.sampleRate) return { at, frame };
  }
  return null;
}

/** A plain MP3 or AAC stream: its first frame with its offset, and the parser for its frames. */
export interface MpegStream {
  readonly at: number;
  readonly frame: StreamFrame;
  readonly parse: FrameParser;
}

const streamSearchBytes = 65536;

export function findStream(bytes: Uint8Array): MpegStream | undefined {
  const parsers: FrameParser[] = [parseMpegFrameHeader, parseAdtsHeader];
  const found = parsers.flatMap((parse) => {
    const first = findFrame(bytes, 0, streamSearchBytes, parse);
    return first ? [{ ...first, parse }] : [];
  });
  return found.sort((a, b) => a.at - b.at).at(0);
}

/** The size of the side information between the header and the main data. In an Info frame, the tag follows it. */
export function sideInfoBytes({ version, channels }: MpegFrame): number {
  if (version === 1) return channels === 1 ? 17 : 32;
  return channels === 1 ? 9 : 17;
}
