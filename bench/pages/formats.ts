import { SampleChannel } from '../../src/audio/samples';
import { decodeFile } from '../../src/files/decode-file';
import { encodeAudio } from '../../src/files/export/encode-audio';
import { defaultExportOptions } from '../../src/files/export/export-options';
import { bestOfAsync } from '../run';

const sampleRate = 48000;
const formats = ['wav', 'flac', 'mp3', 'opus'] as const;

/** Times in milliseconds. */
export interface FormatSpeed {
  readonly format: (typeof formats)[number];
  readonly song: number;
  readonly tenMinutes: number;
  /** The time to copy ten minutes of samples once. */
  readonly copy: number;
}

/** Opens a song of four minutes and a recording of ten in each format. */
export async function run(): Promise<FormatSpeed[]> {
  const minute = [0.03, 0.04].map((pitch) =>
    SampleChannel.fromSamples(
      Float32Array.from(
        { length: 60 * sampleRate },
        (_, i) => 0.4 * Math.sin(i * pitch) + 0.05 * Math.random(),
      ),
    ),
  );
  const results: FormatSpeed[] = [];
  for (const format of formats) {
    const options = defaultExportOptions({ sampleRate, channels: 2, bitDepth: 24 }, format);
    const make = (minutes: number) => {
      const channels = minute.map((channel) => channel.concat(...Array(minutes - 1).fill(channel)));
      return encodeAudio({ sampleRate, channels }, options);
    };
    const [song, recording] = [await make(4), await make(10)];
    const open = (file: Blob) => bestOfAsync(3, () => decodeFile(file, `a.${format}`));
    const samples = minute.map((channel) => channel.toArray());
    const copy = await bestOfAsync(3, async () => {
      const copies = Array.from({ length: 10 }, () => samples.map((channel) => channel.slice()));
      return copies.length;
    });
    results.push({ format, song: await open(song), tenMinutes: await open(recording), copy });
  }
  return results;
}
