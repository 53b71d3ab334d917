import { readBytes, viewOf } from './bytes';
import { type Chunk, chunkName, readChunks } from './chunks';
import type { FileFlaw } from './decoded-audio';
import { bytesPerSample, decodePcm, type PcmLayout } from './pcm-reader';
import { fourCc } from './text';
import { parseWavChunks } from './wav-reader';

/** Fewer bytes after the declared end are taken for padding or a tag. */
const minTrailingBytes = 2 ** 12;

/**
 * Extends the data chunk of a WAV file by the audio after its declared end. Recorders that lose power leave such files,
 * since they update the header only now and then. So do programs that write more than the 4 GB that a header can
 * declare.
 */
export async function findTrailingAudio(
  file: Blob,
  chunks: readonly Chunk[],
): Promise<{ readonly chunks: readonly Chunk[]; readonly flaw?: FileFlaw }> {
  const at = chunks.findIndex(({ id }) => id === 'data');
  const data = chunks[at];
  const next = chunks[at + 1];
  if (!data || (next && isValidChunk(next))) return { chunks };
  const hasUnknownSize = data.declaredSize === Number.POSITIVE_INFINITY;
  const declaredEnd = data.start + (hasUnknownSize ? 0 : data.size);
  if (file.size - declaredEnd < minTrailingBytes) return { chunks };
  const trailingChunks = await findLastChunks(file, declaredEnd);
  const extendDataTo = (end: number) => {
    const size = end - data.start;
    return [...chunks.slice(0, at), { ...data, size, declaredSize: size }, ...trailingChunks];
  };
  const chunksStart = trailingChunks[0] ? trailingChunks[0].start - 8 : file.size;
  if (hasUnknownSize) return { chunks: extendDataTo(chunksStart) };
  const contentEnd = await findContentEnd(file, declaredEnd, chunksStart);
  if (contentEnd - declaredEnd < minTrailingBytes) return { chunks };
  const audioEnd = await findAudioEnd(file, declaredEnd, contentEnd, chunks);
  return {
    chunks: audioEnd > declaredEnd ? extendDataTo(audioEnd) : chunks,
    flaw: audioEnd === contentEnd ? 'longer than declared' : 'trailing data',
  };
}

/** Whether a chunk has a valid name, and ends within the file. */
function isValidChunk({ id, size, declaredSize }: Chunk): boolean {
  return chunkName.test(id) && size === declaredSize;
}

const searchedBytes = 2 ** 20;

/**
 * Finds the chunks at the end of a file, such as markers. Searches backwards: each chunk ends at the start of the next
 * one, and the last one at the end of the file.
 */
async function findLastChunks(file: Blob, start: number): Promise<Chunk[]> {
  const from = Math.max(start, file.size - searchedBytes);
  const bytes = await readBytes(file, from);
  const view = viewOf(bytes);
  // Chunks nested in others match, too, so the first chunk is the one with the lowest offset.
  const starts = new Set([bytes.length]);
  for (let at = bytes.length - 9; at >= 0; at--) {
    const size = view.getUint32(at + 4, true);
    const end = at + 8 + size;
    const endsAtKnownStart = size > 0 && (starts.has(end) || starts.has(end + (size % 2)));
    if (endsAtKnownStart && chunkName.test(fourCc(bytes, at))) starts.add(at);
  }
  const first = Math.min(...starts);
  return [...readChunks(bytes.subarray(first), true, 0)].map((chunk) => {
    return { ...chunk, start: from + first + chunk.start };
  });
}

/** Returns the approximate end of the content before zeros, which are space that a recorder has preallocated. */
async function findContentEnd(file: Blob, start: number, end: number): Promise<number> {
  for (let at = end; at > start; at -= searchedBytes) {
    const bytes = await readBytes(file, Math.max(start, at - searchedBytes), at);
    if (bytes.some((byte) => byte !== 0)) return at;
  }
  return start;
}

/** The number of positions to probe in a range, and the frames to read at each. */
const probes = 32;
const probeFrames = 1024;

/**
 * Returns the end of what is certainly audio in the layout of the file. Probes positions in the range, and repeats this
 * between the last one with audio and the first one with other data.
 */
async function findAudioEnd(
  file: Blob,
  start: number,
  end: number,
  chunks: readonly Chunk[],
): Promise<number> {
  const layout = readLayout(chunks);
  if (!layout) return start;
  const frameBytes = bytesPerSample(layout.encoding) * layout.channels;
  let confirmed = start;
  for (let limit = end; limit - confirmed >= minTrailingBytes; ) {
    const [from, to] = [confirmed, limit];
    let hasAudio = false;
    for (let probe = 0; probe < probes && limit === to; probe++) {
      const position = from + ((to - from) * probe) / probes;
      const at = layout.offset + Math.ceil((position - layout.offset) / frameBytes) * frameBytes;
      const bytes = await readBytes(file, at, Math.min(end, at + (probeFrames + 1) * frameBytes));
      const kind = classifyAudio(bytes, layout);
      hasAudio ||= kind === 'sound';
      if (kind === 'sound') confirmed = at;
      if (kind === 'other') limit = at;
    }
    if (limit < to) continue;
    if (limit === end) return hasAudio ? end : start;
    if (confirmed === from) return from;
  }
  return confirmed;
}

/**
 * The minimum ratio between the roughness of audio that is decoded from a wrong byte offset and from the right one.
 * Heuristic.
 */
const minContrast = 1.3;

/**
 * Compares the roughness of the samples for each possible byte offset, since audio is only smooth at the right one.
 * 8-bit samples have a single offset, so they are never classified as sound.
 */
function classifyAudio(bytes: Uint8Array, layout: PcmLayout): 'sound' | 'silence' | 'other' {
  const sampleBytes = bytesPerSample(layout.encoding);
  const frames = Math.max(0, Math.floor(bytes.length / (sampleBytes * layout.channels)) - 1);
  const [aligned, ...misaligned] = Array.from({ length: sampleBytes }, (_, offset) =>
    roughnessOf(decodePcm(bytes, { ...layout, offset, frames })[0]),
  );
  const roughest = Math.max(0, ...misaligned);
  if (aligned === 0 && roughest === 0) return 'silence';
  return aligned * minContrast < roughest ? 'sound' : 'other';
}

function readLayout(chunks: readonly Chunk[]): PcmLayout | null {
  try {
    return parseWavChunks(chunks).pcm;
  } catch {
    return null;
  }
}

/** Returns the total variation: the sum of the absolute differences between adjacent samples. */
function roughnessOf(samples: Float32Array): number {
  let sum = 0;
  for (let i = 1; i < samples.length; i++) sum += Math.abs(samples[i] - samples[i - 1]);
  return sum;
}
