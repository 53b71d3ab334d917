import { readBytes, viewOf } from './bytes';
import { type Chunk, chunkName, readChunks } from './chunks';
import type { FileFlaw } from './decoded-audio';
import { bytesPerSample, decodePcm, type PcmLayout } from './pcm-reader';
import { fourCc } from './text';
import { describeWav } from './wav-reader';

/** Less only fills a file up, or is a tag. */
const leastBytes = 2 ** 12;

/**
 * The chunks of a WAV file, with all of its sound. A recorder notes from time to time how much there is, and one that
 * loses its power leaves more than it has noted. So do programs whose files outgrow the 4 GB that a header can tell.
 */
export async function findSoundBehind(
  file: Blob,
  chunks: readonly Chunk[],
): Promise<{ readonly chunks: readonly Chunk[]; readonly flaw?: FileFlaw }> {
  const at = chunks.findIndex(({ id }) => id === 'data');
  const data = chunks[at];
  const next = chunks[at + 1];
  if (!data || (next && isListed(next))) return { chunks };
  const isOpen = data.announced === Number.POSITIVE_INFINITY;
  const statedEnd = data.start + (isOpen ? 0 : data.size);
  if (file.size - statedEnd < leastBytes) return { chunks };
  const behind = await findLastChunks(file, statedEnd);
  const chunksUpTo = (end: number) => {
    const size = end - data.start;
    return [...chunks.slice(0, at), { ...data, size, announced: size }, ...behind];
  };
  const last = behind[0] ? behind[0].start - 8 : file.size;
  if (isOpen) return { chunks: chunksUpTo(last) };
  const end = await findContentEnd(file, statedEnd, last);
  if (end - statedEnd < leastBytes) return { chunks };
  const soundEnd = await findSoundEnd(file, statedEnd, end, chunks);
  return {
    chunks: soundEnd > statedEnd ? chunksUpTo(soundEnd) : chunks,
    flaw: soundEnd === end ? 'longer than stated' : 'more behind',
  };
}

/** Whether it has a name, and a size that the file has room for. */
function isListed({ id, size, announced }: Chunk): boolean {
  return chunkName.test(id) && size === announced;
}

const searchedBytes = 2 ** 20;

/** The chunks that a file ends with, such as markers: the last one's size leads to the end, and so on. */
async function findLastChunks(file: Blob, start: number): Promise<Chunk[]> {
  const from = Math.max(start, file.size - searchedBytes);
  const bytes = await readBytes(file, from);
  const view = viewOf(bytes);
  // Those that lie within another chunk lead there, too.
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

/** About where the zeros begin with which a recorder has set space aside. */
async function findContentEnd(file: Blob, start: number, end: number): Promise<number> {
  for (let at = end; at > start; at -= searchedBytes) {
    const bytes = await readBytes(file, Math.max(start, at - searchedBytes), at);
    if (bytes.some((byte) => byte !== 0)) return at;
  }
  return start;
}

/** Places that are looked at in a stretch, and the frames that are read at each. */
const probes = 32;
const probeFrames = 1024;

/** How far a stretch is certain to be samples like those before it. */
async function findSoundEnd(
  file: Blob,
  start: number,
  end: number,
  chunks: readonly Chunk[],
): Promise<number> {
  const layout = readLayout(chunks);
  if (!layout) return start;
  const frameBytes = bytesPerSample(layout.encoding) * layout.channels;
  let certain = start;
  for (let limit = end; limit - certain >= leastBytes; ) {
    const [from, to] = [certain, limit];
    let isHeard = false;
    for (let probe = 0; probe < probes && limit === to; probe++) {
      const place = from + ((to - from) * probe) / probes;
      const at = layout.offset + Math.ceil((place - layout.offset) / frameBytes) * frameBytes;
      const bytes = await readBytes(file, at, Math.min(end, at + (probeFrames + 1) * frameBytes));
      const kind = tellSound(bytes, layout);
      isHeard ||= kind === 'sound';
      if (kind === 'sound') certain = at;
      if (kind === 'other') limit = at;
    }
    if (limit < to) continue;
    if (limit === end) return isHeard ? end : start;
    if (certain === from) return from;
  }
  return certain;
}

/** How many times rougher sound gets when its samples are taken to begin at another of their bytes. */
const leastContrast = 1.3;

/** Samples of a single byte never are certain. */
function tellSound(bytes: Uint8Array, layout: PcmLayout): 'sound' | 'silence' | 'other' {
  const sampleBytes = bytesPerSample(layout.encoding);
  const frames = Math.max(0, Math.floor(bytes.length / (sampleBytes * layout.channels)) - 1);
  const [own, ...others] = Array.from({ length: sampleBytes }, (_, offset) =>
    roughnessOf(decodePcm(bytes, { ...layout, offset, frames })[0]),
  );
  const roughest = Math.max(0, ...others);
  if (own === 0 && roughest === 0) return 'silence';
  return own * leastContrast < roughest ? 'sound' : 'other';
}

function readLayout(chunks: readonly Chunk[]): PcmLayout | null {
  try {
    return describeWav(chunks).pcm;
  } catch {
    return null;
  }
}

/** How much samples differ from those before them. */
function roughnessOf(samples: Float32Array): number {
  let sum = 0;
  for (let i = 1; i < samples.length; i++) sum += Math.abs(samples[i] - samples[i - 1]);
  return sum;
}
