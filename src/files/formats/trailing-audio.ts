import { readBytes, viewOf } from './bytes';
import { type Chunk, chunkName, readChunks } from './chunks';
import type { FileFlaw } from './decoded-audio';
import { bytesPerSample, decodePcm, type PcmLayout } from './pcm-reader';
import { fourCc } from './text';
import { describeWav } from './wav-reader';

/** Fewer bytes are padding or a tag. */
const minTrailingBytes = 2 ** 12;

/**
 * The chunks of a WAV file, with a data chunk that also includes audio behind its stated end. Recorders update the
 * header only now and then, and leave such files when they lose power. So do programs that write more than the 4 GB
 * that a header can state.
 */
export async function findTrailingAudio(
  file: Blob,
  chunks: readonly Chunk[],
): Promise<{ readonly chunks: readonly Chunk[]; readonly flaw?: FileFlaw }> {
  const at = chunks.findIndex(({ id }) => id === 'data');
  const data = chunks[at];
  const next = chunks[at + 1];
  if (!data || (next && isValidChunk(next))) return { chunks };
  const isOpen = data.declaredSize === Number.POSITIVE_INFINITY;
  const statedEnd = data.start + (isOpen ? 0 : data.size);
  if (file.size - statedEnd < minTrailingBytes) return { chunks };
  const behind = await findLastChunks(file, statedEnd);
  const chunksUpTo = (end: number) => {
    const size = end - data.start;
    return [...chunks.slice(0, at), { ...data, size, declaredSize: size }, ...behind];
  };
  const last = behind[0] ? behind[0].start - 8 : file.size;
  if (isOpen) return { chunks: chunksUpTo(last) };
  const end = await findContentEnd(file, statedEnd, last);
  if (end - statedEnd < minTrailingBytes) return { chunks };
  const soundEnd = await findAudioEnd(file, statedEnd, end, chunks);
  return {
    chunks: soundEnd > statedEnd ? chunksUpTo(soundEnd) : chunks,
    flaw: soundEnd === end ? 'longer than declared' : 'trailing data',
  };
}

/** Whether a chunk has a valid name, and ends within the file. */
function isValidChunk({ id, size, declaredSize }: Chunk): boolean {
  return chunkName.test(id) && size === declaredSize;
}

const searchedBytes = 2 ** 20;

/** The chunks at the end of a file, such as markers. Found backwards: each of them ends where the next one begins. */
async function findLastChunks(file: Blob, start: number): Promise<Chunk[]> {
  const from = Math.max(start, file.size - searchedBytes);
  const bytes = await readBytes(file, from);
  const view = viewOf(bytes);
  // Chunks inside of others match, too. The smallest start is the one that counts.
  const starts = new Set([bytes.length]);
  for (let at = bytes.length - 9; at >= 0; at--) {
    const size = view.getUint32(at + 4, true);
    const end = at + 8 + size;
    const leadsOn = size > 0 && (starts.has(end) || starts.has(end + (size % 2)));
    if (leadsOn && chunkName.test(fourCc(bytes, at))) starts.add(at);
  }
  const first = Math.min(...starts);
  return [...readChunks(bytes.subarray(first), true, 0)].map((chunk) => {
    return { ...chunk, start: from + first + chunk.start };
  });
}

/** Roughly where the zeros begin that a recorder has allocated in advance. */
async function findContentEnd(file: Blob, start: number, end: number): Promise<number> {
  for (let at = end; at > start; at -= searchedBytes) {
    const bytes = await readBytes(file, Math.max(start, at - searchedBytes), at);
    if (bytes.some((byte) => byte !== 0)) return at;
  }
  return start;
}

/** The number of places to probe in a range, and the frames to read at each. */
const probes = 32;
const probeFrames = 1024;

/** Up to where a range certainly holds samples in the layout of the file. */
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
      const place = from + ((to - from) * probe) / probes;
      const at = layout.offset + Math.ceil((place - layout.offset) / frameBytes) * frameBytes;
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

/** How many times rougher audio gets, at least, when it is decoded from a wrong byte offset. */
const minContrast = 1.3;

/**
 * Audio is smooth only when it is decoded from the right byte offset. 8-bit samples have no other one to compare
 * with, and never count as sound.
 */
function classifyAudio(bytes: Uint8Array, layout: PcmLayout): 'sound' | 'silence' | 'other' {
  const sampleBytes = bytesPerSample(layout.encoding);
  const frames = Math.max(0, Math.floor(bytes.length / (sampleBytes * layout.channels)) - 1);
  const [own, ...others] = Array.from({ length: sampleBytes }, (_, offset) =>
    roughnessOf(decodePcm(bytes, { ...layout, offset, frames })[0]),
  );
  const roughest = Math.max(0, ...others);
  if (own === 0 && roughest === 0) return 'silence';
  return own * minContrast < roughest ? 'sound' : 'other';
}

function readLayout(chunks: readonly Chunk[]): PcmLayout | null {
  try {
    return describeWav(chunks).pcm;
  } catch {
    return null;
  }
}

/** The sum of the differences between neighbouring samples. */
function roughnessOf(samples: Float32Array): number {
  let sum = 0;
  for (let i = 1; i < samples.length; i++) sum += Math.abs(samples[i] - samples[i - 1]);
  return sum;
}
