import { readBytes } from '../../files/formats/bytes';
import { type ProbedAudio, probeAudioFile } from '../../files/formats/header-probe';
import type { BatchItem } from './items';

/** What the headers of files tell. Null: nothing. */
const probes = new WeakMap<File, ProbedAudio | null>();

/** Looks into the files of rows that nobody has looked into yet, and says when there is something to show. */
export async function probeBatchItems(items: readonly BatchItem[], onProbed: () => void): Promise<void> {
  const files = items.flatMap(({ source }) => (source.type === 'local' ? [source.file] : []));
  for (const file of files) {
    if (probes.has(file)) continue;
    probes.set(file, null);
    const read = (start: number, end: number) => readBytes(file, start, end);
    const info = await probeAudioFile(file.size, read).catch(() => null);
    if (!info?.sampleRate) continue;
    probes.set(file, info);
    onProbed();
  }
}

/** "48000 Hz, 24-bit, Stereo", as far as it is known. */
export function batchSampleType({ source }: BatchItem): string {
  if (source.type === 'ombrix') return '';
  if (source.type === 'local') {
    const { format = '', sampleRate, bitDepth = 0, channels } = probes.get(source.file) ?? {};
    const hasDepth = /WAV|AIFF|FLAC/.test(format) && bitDepth > 0;
    return describe(sampleRate, hasDepth ? `${bitDepth}-bit` : '', channels);
  }
  const { sampleRate, info, channelCount } = source.doc;
  const depth = info.bitDepth === 32 ? '32-bit float' : info.bitDepth && `${info.bitDepth}-bit`;
  return describe(sampleRate, depth || '', channelCount);
}

function describe(rate: number | undefined, depth: string, channels: number | undefined): string {
  const width = channels && (['Mono', 'Stereo'][channels - 1] ?? `${channels} ch`);
  return [rate && `${rate} Hz`, depth, width].filter(Boolean).join(', ');
}

/** The rate of the first row that tells its own. */
export function firstSampleRate(items: readonly BatchItem[]): number | undefined {
  const rates = items.map(({ source }) => {
    if (source.type === 'local') return probes.get(source.file)?.sampleRate;
    return source.type === 'ombrix' ? undefined : source.doc.sampleRate;
  });
  return rates.find(Boolean);
}
