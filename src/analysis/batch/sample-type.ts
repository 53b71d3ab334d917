import { readBytes } from '../../files/formats/bytes';
import { type ProbedAudio, probeAudioFile } from '../../files/formats/header-probe';
import type { BatchItem } from './items';

/** The cached properties of files, read from their headers. Null: unknown, or not read yet. */
const probes = new WeakMap<File, ProbedAudio | null>();

/** Reads the headers of local files that are not cached yet, and calls `onProbed` after each one. */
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

/** Returns the sample type, such as "48000 Hz, 24-bit, Stereo", without unknown parts. */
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

/** The first known sample rate. */
export function firstSampleRate(items: readonly BatchItem[]): number | undefined {
  const rates = items.map(({ source }) => {
    if (source.type === 'local') return probes.get(source.file)?.sampleRate;
    return source.type === 'ombrix' ? undefined : source.doc.sampleRate;
  });
  return rates.find(Boolean);
}
