import { describe, expect, test } from 'vitest';
import { AudioDocument } from '../../audio/audio-document';
import { createState, samplesOf } from '../../audio/test-audio';
import { cancellation } from '../../core/command';
import type { FavoriteAction } from '../../effect-ui/favorites/favorite';
import { normalizeBatchExportSettings } from '../../files/export/batch-settings';
import { countFitting } from './export-target';
import { batchExportText } from './export-text';
import { addBatchItems, type BatchItem, type BatchSource } from './items';
import { batchOutputNames } from './output-names';
import { type BatchRunOptions, runBatch } from './run-batch';
import { favoriteBatchProblem, runFavoriteOnState } from './run-favorite';

const local = (name: string, lastModified = 1): BatchSource => ({
  type: 'local',
  file: new File(['x'], name, { lastModified }),
});
const oneByOne = { jobs: 1 };

test('a source is listed once, and again when its file has changed', () => {
  const doc = new AudioDocument({ name: 'a.wav', ...createState([0, 0]) });
  const range = { type: 'range', doc, start: 0, end: 1, name: 'a Verse' } as const;
  const sources = [local('a.wav'), local('a.wav'), { type: 'doc', doc } as const, range, range];
  const { items, added } = addBatchItems([], sources);
  expect([added, items.map(({ name }) => name)]).toEqual([3, ['a.wav', 'a.wav', 'a Verse']]);
  expect(addBatchItems(items, [local('a.wav'), local('a.wav', 2)]).added).toBe(1);
});

test.each([
  [['Take.wav', 'take.WAV', 'Take.flac'], {}, ['Take.wav', 'take 2.wav', 'Take 3.wav']],
  [['Ep.1.wav', 'Ep.2.wav'], {}, ['Ep.1.wav', 'Ep.2.wav']],
  [['Interview.mp3'], { prefix: 'Clean_', suffix: '_v1.2' }, ['Clean_Interview_v1.2.wav']],
  [['...', '../a:b.wav', 'a.aiff'], { format: 'aiff' }, ['Untitled.aif', '_a_b.aif', 'a.aif']],
])('%j with %j become %j', (names, settings, outputs) => {
  const items = names.map((name) => ({ name }));
  expect(batchOutputNames(items, normalizeBatchExportSettings(settings))).toEqual(outputs);
});

test.each([
  [undefined, 'Wave PCM, 24-bit, source rate; downloaded (several files as one ZIP)'],
  [
    { sampleRate: -48000, channels: {} },
    'Wave PCM, 24-bit, source rate; downloaded (several files as one ZIP)',
  ],
  [
    { format: 'mp3', sampleRate: 44100, channels: 1, location: 'ombrix' },
    'MP3 Audio, 192 kbps, 44100 Hz, mono; to ~/Quavelle',
  ],
  [
    { format: 'mp3', sampleRate: 22050, settings: { bitrate: 320 } },
    'MP3 Audio, 160 kbps, 22050 Hz; downloaded (several files as one ZIP)',
  ],
  [
    { format: 'flac', settings: { level: 8 }, location: 'ombrix', dir: '/me/Mixes' },
    'FLAC, 24-bit, compression level 8, source rate; to /me/Mixes',
  ],
])('describes the export settings %j', (stored, text) => {
  expect(batchExportText(normalizeBatchExportSettings(stored))).toBe(text);
});

describe('a run', () => {
  const { items } = addBatchItems(
    [],
    ['a', 'b', 'c'].map((name) => local(name)),
  );
  const run = async (process: BatchRunOptions['process'], signal?: AbortSignal) => {
    const seen: (readonly BatchItem[])[] = [];
    const onUpdate = (list: readonly BatchItem[]) => void seen.push(list);
    const names = ['a.wav', 'b.wav', 'c.wav'];
    const outcome = await runBatch(items, { process, signal, names, onUpdate, limits: oneByOne });
    expect(seen.at(-1)).toBe(outcome.items);
    return { ...outcome, texts: outcome.items.map(({ status, message }) => `${status} ${message}`.trim()) };
  };

  test('continues after a failure', async () => {
    const outcome = await run(async ({ name }, { onProgress }) => {
      onProgress(Number.NaN);
      if (name === 'b') throw new Error('No sound');
      return name === 'c' ? { output: 'c 2.wav' } : {};
    });
    expect(outcome).toMatchObject({
      done: 2,
      failed: 1,
      cancelled: 0,
      texts: ['done', 'error No sound', 'done'],
    });
    expect(outcome.items.map(({ output }) => output)).toEqual(['a.wav', 'b.wav', 'c 2.wav']);
  });

  test('ends with a cancellation, and keeps the finished items', async () => {
    const cancelling = new AbortController();
    const byButton = await run(async ({ name }) => {
      if (name === 'b') cancelling.abort();
      return {};
    }, cancelling.signal);
    const fromWithin = await run(async ({ name }) => {
      if (name === 'b') throw cancellation();
      return {};
    });
    for (const { texts, done, cancelled } of [byButton, fromWithin]) {
      expect([done, cancelled, texts]).toEqual([
        1,
        2,
        ['done', 'cancelled Cancelled', 'cancelled Cancelled'],
      ]);
    }
  });
});

test('an archive holds as many files as fit, and at least one', () => {
  expect([[3, 3, 3], [9, 1], [2], [3, 4]].map((sizes) => countFitting(sizes, 7))).toEqual([2, 1, 1, 2]);
});

describe('a favorite', () => {
  const favorite = (action: FavoriteAction) => ({ id: 'f', name: 'F', shortcut: '', action });
  const command = (id: string, args = {}) => favorite({ type: 'command', command: id, args });
  const surround = createState(...[0.1, 0.2, 0.3, 0.4, 0.5, 0.5].map((level) => [0, level]));

  test('works on the whole file and keeps six channels', async () => {
    const louder = await runFavoriteOnState(command('fx.normalizePeak', { peak: 0 }), surround);
    expect(samplesOf(louder).map(([, level]) => Number(level.toFixed(4)))).toEqual([
      0.2, 0.4, 0.6, 0.8, 1, 1,
    ]);
    expect(await runFavoriteOnState(command('fx.toStereo'), surround)).toBe(surround);
    expect(await runFavoriteOnState(null, surround)).toBe(surround);
  });

  test.each([
    [command('edit.delete'), 'This favorite runs an editor command that Batch Process cannot run.'],
    [favorite({ type: 'effect', effect: 'gone', values: {} }), 'This effect is not available.'],
    [favorite({ type: 'sequence', steps: [] }), 'This favorite is damaged.'],
    [command('fx.fadeIn'), ''],
  ])('that cannot run returns the reason: %#', async (given, problem) => {
    expect(favoriteBatchProblem(given)).toBe(problem);
    if (problem) await expect(runFavoriteOnState(given, surround)).rejects.toThrow(problem);
  });

  test('fails without the noise print of an open file', async () => {
    const denoise = favorite({ type: 'effect', effect: 'noiseReduction', values: {} });
    await expect(runFavoriteOnState(denoise, surround)).rejects.toThrow(
      'Noise Reduction (process) needs a captured noise print, which a batch cannot provide.',
    );
  });
});
