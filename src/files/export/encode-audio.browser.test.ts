import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { loadDsp } from '../../engine/dsp';
import { getResamplerSettings } from '../../engine/resampler-settings';
import type { ThreadCommand, ThreadReport } from '../../engine/threads/thread-protocol';
import { decodeFile } from '../decode-file';
import { Mp4AudioMuxer } from '../formats/mp4-muxer';
import { readWav } from '../formats/wav-reader';
import { encodeAudio } from './encode-audio';
import type { ExportProtocol } from './export-messages';
import { defaultExportOptions } from './export-options';
import { runExport } from './run-export';

type Message = ThreadCommand<ExportProtocol> | ThreadReport<ExportProtocol>;

interface LoggedMessage {
  readonly at: number;
  readonly data: Message;
}

let log: LoggedMessage[];
let threads: { ended: number };

beforeEach(() => {
  log = [];
  // Threads of an earlier test may end during this one.
  const own = { ended: 0 };
  threads = own;
  vi.stubGlobal(
    'Worker',
    class extends Worker {
      constructor(url: URL, options: WorkerOptions) {
        super(url, options);
        this.addEventListener('message', ({ data }) => log.push({ at: performance.now(), data }));
      }
      override postMessage(data: Message, transfer: unknown) {
        log.push({ at: performance.now(), data });
        super.postMessage(data, transfer as Transferable[]);
      }
      override terminate() {
        own.ended++;
        super.terminate();
      }
    },
  );
});
afterEach(() => vi.unstubAllGlobals());

const minute = 60 * 48000;

function threeMinutes(): { sampleRate: number; channels: SampleChannel[] } {
  const samples = Float32Array.from({ length: minute }, (_, i) => Math.sin(i * 0.01));
  const once = SampleChannel.fromSamples(samples);
  const channel = once.concat(once, once);
  return { sampleRate: 48000, channels: [channel, channel] };
}

test('a long export reads small blocks, throttles its progress, and contains every sample', async () => {
  const source = { ...threeMinutes(), start: 1000 };
  const wanted = defaultExportOptions({ sampleRate: 48000, channels: 2, bitDepth: 32 });
  const shown: number[] = [];
  const file = await encodeAudio(source, wanted, { onProgress: (fraction) => shown.push(fraction) });

  let unanswered = 0;
  for (const { data } of log) {
    if (data.type === 'part' && data.part.type === 'need') {
      expect(data.part.n).toBeLessThanOrEqual(65536);
      expect(++unanswered).toBeLessThanOrEqual(2);
    } else if (data.type === 'answer') unanswered--;
  }
  const reports = log.filter(({ data }) => data.type === 'part' && data.part.type === 'progress');
  expect(reports.length).toBeLessThan((log.at(-1)!.at - log[0].at) / 100 + 2);
  expect(shown.filter((fraction) => fraction === 1)).toHaveLength(1);
  expect(threads.ended).toBe(1);

  const frames = 3 * minute - 1000;
  expect(file.size).toBe(44 + frames * 8);
  const end = file.slice(44 + (frames - 5000) * 8);
  const tail = new Float32Array(await end.arrayBuffer()).filter((_, i) => i % 2 === 1);
  expect(tail).toEqual(source.channels[1].toArray(3 * minute - 5000));
});

test('encoding in many threads gives the same file as in one', async () => {
  const source = threeMinutes();
  const options = defaultExportOptions({ sampleRate: 48000, channels: 2, bitDepth: 16 }, 'flac');
  const job = { options, sourceRate: 48000, frames: 3 * minute, markers: [], meta: {} };
  const read = async (at: number, n: number) =>
    source.channels.map((channel) => Float32Array.from(channel.toArray(at, at + n)));
  const alone = await runExport({ ...job, resampler: getResamplerSettings() }, await loadDsp(), read);
  const files = [await encodeAudio(source, options), alone];
  const [together, single] = await Promise.all(
    files.map(async (file) => new Uint8Array(await file.arrayBuffer())),
  );
  expect(together.length).toBe(single.length);
  expect(together.findIndex((byte, i) => byte !== single[i])).toBe(-1);
});

test('consecutive ranges that are resampled separately join without a seam', async () => {
  const samples = Float32Array.from({ length: 400_000 }, (_, i) => 0.5 * Math.cos(i * 0.01));
  const source = { sampleRate: 96000, channels: [SampleChannel.fromSamples(samples)] };
  const options = defaultExportOptions({ sampleRate: 44100, channels: 1, bitDepth: 32 });
  const encode = async (start: number, end: number) => {
    const file = await encodeAudio({ ...source, start, end }, options);
    return Array.from(readWav(new Uint8Array(await file.arrayBuffer())).channels[0]);
  };
  const whole = await encode(0, samples.length);
  const parts = [await encode(0, 123_457), await encode(123_457, 299_999), await encode(299_999, 400_000)];
  const joined = parts.flat();
  expect(joined).toHaveLength(whole.length);
  expect(joined.findIndex((sample, i) => Math.abs(sample - whole[i]) > 1e-6)).toBe(-1);
});

test('reopens a file that was saved without audio', async () => {
  const source = { sampleRate: 48000, channels: [SampleChannel.empty(), SampleChannel.empty()] };
  const files: Blob[] = [];
  for (const format of ['wav', 'aiff', 'flac', 'mp3', 'opus'] as const)
    files.push(await encodeAudio(source, defaultExportOptions({ sampleRate: 48000, channels: 2 }, format)));
  // Some browsers have no encoder for this format.
  const m4a = new Mp4AudioMuxer({ sampleRate: 48000, channels: 2, frames: 0, priming: 2112 });
  for (const file of [...files, new Blob(await m4a.finish())]) {
    const { sampleRate, channels } = await decodeFile(file);
    expect([sampleRate, channels.map(({ length }) => length)]).toEqual([48000, [0, 0]]);
  }
  const [, , flac] = files;
  await expect(decodeFile(flac.slice(0, flac.size - 1))).rejects.toThrow('It may be damaged');
});

test('a cancelled export terminates its worker immediately', async () => {
  const cancelling = new AbortController();
  const wanted = defaultExportOptions({ sampleRate: 48000, channels: 2 }, 'mp3');
  const encoding = encodeAudio(threeMinutes(), wanted, {
    onProgress: () => cancelling.abort(),
    signal: cancelling.signal,
  });
  await expect(encoding).rejects.toThrow('Cancelled');
  expect(threads.ended).toBe(1);
  await expect(encodeAudio(threeMinutes(), wanted, { signal: cancelling.signal })).rejects.toThrow(
    'Cancelled',
  );
  expect(threads.ended).toBe(1);
});

test('markers are relative to the exported range, including one at the end of the audio', async () => {
  const marker = (start: number, duration = 0) => ({
    ...{ start, duration, name: String(start), type: 'cue' as const, description: '' },
  });
  const source = {
    sampleRate: 48000,
    channels: [SampleChannel.silence(48000)],
    markers: [marker(0), marker(24000, 48000), marker(36000), marker(48000)],
  };
  const wanted = defaultExportOptions({ sampleRate: 24000, channels: 1 });
  const places = async (start: number, end: number) => {
    const file = readWav(
      new Uint8Array(await (await encodeAudio({ ...source, start, end }, wanted)).arrayBuffer()),
    );
    return file.markers.map(({ start: at, duration, name }) => [name, at, duration]);
  };
  expect(await places(12000, 36000)).toEqual([['24000', 6000, 6000]]);
  expect(await places(24000, 48000)).toEqual([
    ['24000', 0, 12000],
    ['36000', 6000, 0],
    ['48000', 12000, 0],
  ]);
});

test('rejects with the reason if audio cannot be read', async () => {
  const read = () => {
    throw new Error('Array buffer allocation failed');
  };
  const source = { sampleRate: 48000, channels: [{ length: 48000, read }] };
  const encoding = encodeAudio(source, defaultExportOptions({ sampleRate: 48000, channels: 1 }));
  await expect(encoding).rejects.toThrow('Array buffer allocation failed');
  expect(threads.ended).toBe(1);
});

test('rejects if the browser has dropped the file for lack of space', async () => {
  const unreadable = vi
    .spyOn(Blob.prototype, 'arrayBuffer')
    .mockRejectedValue(new DOMException('', 'NotReadableError'));
  const source = { sampleRate: 48000, channels: [SampleChannel.silence(48000)] };
  const encoding = encodeAudio(source, defaultExportOptions({ sampleRate: 48000, channels: 1 }));
  await expect(encoding).rejects.toThrow('The browser has no room for a file of 188 KB.');
  unreadable.mockRestore();
});
