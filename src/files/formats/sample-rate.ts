import { viewOf } from './bytes';
import { readFlacInfo } from './flac-info';
import { id3TagSize } from './id3';
import { readBoxes } from './mp4-boxes';
import { findStream } from './mpeg-frame';
import { fourCc, latin1Text } from './text';

const searchedBytes = 65536;

/**
 * The rate that a compressed file was made at, or 0 when it doesn't tell. The browser decodes to whatever rate
 * it is asked for, so a wrong answer here would resample the audio for good.
 */
export function sniffSampleRate(file: Uint8Array): number {
  const bytes = file.subarray(id3TagSize(file));
  const start = fourCc(bytes, 0);
  if (start === 'fLaC') return readFlacInfo(bytes)?.sampleRate ?? 0;
  if (start === 'OggS') return oggRate(bytes);
  if (start === '\x1a\x45\xdf\xa3') return matroskaRate(bytes.subarray(0, searchedBytes));
  if (fourCc(bytes, 4) === 'ftyp') return mp4Rate(bytes);
  return findStream(bytes)?.frame.sampleRate ?? 0;
}

function plausible(rate: number): number {
  return Number.isInteger(rate) && rate >= 8000 && rate <= 192000 ? rate : 0;
}

/** The first packet of an Ogg file, behind a page header with one segment. */
const oggPacketAt = 28;

function oggRate(bytes: Uint8Array): number {
  const packet = bytes.subarray(oggPacketAt, oggPacketAt + 64);
  const start = latin1Text(packet.subarray(0, 9));
  if (start.startsWith('OpusHead')) return 48000;
  if (start.startsWith('\x01vorbis') && packet.length >= 16) return viewOf(packet).getUint32(12, true);
  return start.startsWith('\x7fFLAC') ? (readFlacInfo(packet.subarray(9))?.sampleRate ?? 0) : 0;
}

/** Looks for the sampling frequency of the first track: its id, the size of a float, and the float. */
function matroskaRate(bytes: Uint8Array): number {
  const usual = 48000;
  if (latin1Text(bytes).includes('A_OPUS')) return usual;
  const view = viewOf(bytes);
  for (let at = bytes.indexOf(0xb5); at >= 0 && at + 10 <= bytes.length; at = bytes.indexOf(0xb5, at + 1)) {
    const size = bytes[at + 1];
    const rate = size === 0x88 ? view.getFloat64(at + 2) : size === 0x84 ? view.getFloat32(at + 2) : 0;
    if (plausible(rate)) return rate;
  }
  return usual;
}

/** The boxes that lead to the description of a track's samples, and what they put before their own boxes. */
const pathToSamples = { moov: 0, trak: 0, mdia: 0, minf: 0, stbl: 0, stsd: 8 };

/** The rate of the first sound track, wherever the file keeps its movie box. */
function mp4Rate(bytes: Uint8Array): number {
  const view = viewOf(bytes);
  let timescale = 0;
  let isSound = false;
  let previous = '';
  for (const { type, start, end } of readBoxes(bytes, pathToSamples)) {
    const timescaleAt = start + (bytes[start] === 1 ? 20 : 12);
    if (type === 'mdhd' && timescaleAt + 4 <= end) timescale = view.getUint32(timescaleAt);
    if (type === 'trak') isSound = false;
    if (type === 'hdlr' && fourCc(bytes, start + 8) === 'soun') isSound = true;
    // Rates above 65535 do not fit the sample entry; there the track's time scale is the rate.
    if (previous === 'stsd' && isSound && end - start >= 28) {
      return plausible(view.getUint16(start + 24)) || plausible(timescale);
    }
    previous = type;
  }
  return 0;
}
