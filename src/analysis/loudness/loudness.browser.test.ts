import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { createMarker } from '../../core/documents/markers';
import { measureLoudness } from '../../engine/analysis/measure-loudness';
import * as download from '../../files/download';
import { readWav } from '../../files/formats/wav-reader';
import { readZip } from '../../files/formats/zip';
import { saveDocument } from '../../files/save';
import { installLocalSdk } from '../../host/local-sdk';
import { createAppWithPanels } from '../../panels/test-panels';
import { openAudio } from '../../waveform/commands/test-app';
import { applyLoudnessMatch } from './apply';
import { MatchList } from './match-list';
import { registerMatchLoudness } from './registration';
import { readMatchLoudnessSettings } from './settings';

vi.mock('../../files/download', () => ({ downloadBlob: vi.fn() }));

const rate = 48000;
const tone = (level: number, seconds = 2) =>
  SampleChannel.fromSamples(
    Float32Array.from(
      { length: seconds * rate },
      (_, i) => level * Math.sin((2 * Math.PI * 1000 * i) / rate),
    ),
  );
const peakOf = (channel: SampleChannel) =>
  channel.toArray().reduce((peak, x) => Math.max(peak, Math.abs(x)), 0);

let app: App;
const button = (name: string) => page.getByRole('button', { name, exact: true });

beforeEach(async () => {
  installLocalSdk();
  app = await createAppWithPanels();
  registerMatchLoudness(app);
});

test('limiting keeps length and timing, and holds the peaks below the ceiling', async () => {
  const samples = new Float32Array(rate / 2 + 5);
  samples.fill(0.1, 9000, 9100);
  samples[rate / 2] = 0.5;
  const state = { sampleRate: rate, channels: [SampleChannel.fromSamples(samples)], markers: [], meta: {} };
  const plan = { action: 'limit', gainDb: 6.0206, note: '' } as const;
  const settings = readMatchLoudnessSettings({ peak: -6 });
  const { state: limited } = await applyLoudnessMatch(state, plan, settings);
  const [channel] = limited.channels;
  const made = channel.toArray();
  expect([channel.length, made.findIndex((sample) => Math.abs(sample) > 0.01)]).toEqual([rate / 2 + 5, 9000]);
  expect(made[9050]).toBeCloseTo(0.2, 3);
  expect(peakOf(channel)).toBeLessThanOrEqual(10 ** (-6 / 20));
  expect(made[rate / 2]).toBeGreaterThan(0.4);
});

test('a run matches a file to the target, and markers do not outdate its loudness', async () => {
  const quiet = openAudio(app, [tone(0.1), tone(0.1)]);
  await app.commands.run('fx.matchLoudness');
  await userEvent.click(button('Run'));
  await expect.element(page.getByText('Matched 1 file to -23.0 LUFS.')).toBeVisible();
  await expect.element(page.getByRole('row', { name: /^take.wav/ })).toHaveTextContent('Gain -3.0 dB');
  expect(peakOf(quiet.state.channels[0])).toBeCloseTo(0.0707, 3);
  expect(quiet.history.entries.map(({ label }) => label)).toEqual(['Open', 'Match Loudness']);
  quiet.record('Add Marker', { ...quiet.state, markers: [createMarker({ start: rate })] });
  await expect.element(page.getByRole('row', { name: /^take.wav/ })).toHaveTextContent('-23.0 LUFS');
  await userEvent.click(button('Run'));
  await expect.element(page.getByText('Nothing needed to change.')).toBeVisible();
  expect(quiet.state.markers).toHaveLength(1);
});

test('a file without a measurable loudness is reported', async () => {
  openAudio(app, [tone(0.1, 0.25)]);
  await app.commands.run('fx.matchLoudness');
  await userEvent.click(button('Run'));
  await expect.element(page.getByText('1 file too quiet or too short to measure.')).toBeVisible();
});

test('the gain makes up for the loudness that the limiter takes, within its range', async () => {
  // A loud burst every two seconds. The limiter also lowers the quieter sound after it.
  const hit = tone(0.8, 0.05);
  const bar = hit.concat(tone(0.1, 1.95));
  const doc = openAudio(app, [bar.concat(bar, bar)]);
  const list = new MatchList(app, () => {});
  list.add([doc]);
  await list.match(readMatchLoudnessSettings({ target: -16 }));
  const { integrated, truePeakDb } = list.entries[0].measured!.loudness;
  expect(list.entries[0].status).toBe('Gain with limiting');
  expect(Math.abs(integrated + 16)).toBeLessThan(0.2);
  expect(truePeakDb).toBeLessThanOrEqual(-0.9);
  await list.match(readMatchLoudnessSettings({ target: -3 }));
  expect(list.entries[0].status).toMatch(/^Limited to -\d+\.\d LUFS by the true peak ceiling$/);
});

test('a file that is edited during the match keeps the edit, and the others are matched', async () => {
  const [edited] = ['a.wav', 'b.wav'].map((name) => openAudio(app, [tone(0.2)], { name }));
  const cut = { ...edited.state, channels: [edited.state.channels[0].slice(0, 10)] };
  const list = new MatchList(app, () => {
    const isProcessed = list.entries[0]?.status.startsWith('Processing');
    if (isProcessed && edited.state !== cut) edited.record('Cut', cut);
  });
  list.add(app.documents);
  expect(await list.match(readMatchLoudnessSettings(null))).toMatchObject({ matched: 1, conflicts: 1 });
  expect(edited.state).toBe(cut);
  expect(list.entries[0].status).toBe('Changed meanwhile, so not matched');
});

test('a file that is being recorded into is not matched', async () => {
  const recorded = openAudio(app, [tone(0.2)]);
  const { state } = recorded;
  app.recorder = { document: recorded } as App['recorder'];
  const list = new MatchList(app, () => {});
  list.add(app.documents);
  expect(await list.match(readMatchLoudnessSettings(null))).toMatchObject({ matched: 0, conflicts: 1 });
  expect(recorded.state).toBe(state);
});

test('saving a file during the match waits for it', async () => {
  const path = '/local-device/Quavelle/take.wav';
  const loud = openAudio(app, [tone(0.2)], { source: { type: 'ombrix', path } });
  let saving: Promise<boolean> | undefined;
  const list = new MatchList(app, () => {
    if (list.entries[0]?.status.startsWith('Processing')) saving ??= saveDocument(app, loud);
  });
  list.add([loud]);
  await list.match(readMatchLoudnessSettings(null));
  expect(await saving).toBe(true);
  const stored = await globalThis.ombrix!.fs.read(path);
  const { channels } = readWav(new Uint8Array(await stored.arrayBuffer()));
  expect(peakOf(SampleChannel.fromSamples(channels[0]))).toBeLessThan(0.15);
});

test('exports copies of files with the same name under different names', async () => {
  const [first] = ['Take.wav', 'Take.flac'].map((name) => openAudio(app, [tone(0.1)], { name }));
  const { state } = first;
  app.prefs.set('matchLoudness', { export: true, target: -26 });
  await app.commands.run('fx.matchLoudness');
  await userEvent.click(button('Add all open files'));
  await userEvent.click(button('Export'));
  await expect.element(page.getByText('Exported 2 matched files.')).toBeVisible();
  const [archive, name] = vi.mocked(download.downloadBlob).mock.lastCall!;
  expect([name, ...(await readZip(archive)).keys()].toSorted()).toEqual([
    ...['Match Loudness.zip', 'Take (matched) 2.wav', 'Take (matched).wav'],
  ]);
  expect(first.state).toBe(state);
});

test('tells which exported copies are too short to match', async () => {
  openAudio(app, [tone(0.1)]);
  openAudio(app, [tone(0.1).slice(0, 4800)], { name: 'Step.wav' });
  app.prefs.set('matchLoudness', { export: true });
  await app.commands.run('fx.matchLoudness');
  await userEvent.click(button('Add all open files'));
  await userEvent.click(button('Export'));
  await expect
    .element(
      page.getByText(
        'Exported 1 matched file. 1 file exported unchanged: too quiet or too short to measure.',
      ),
    )
    .toBeVisible();
});

test.each([
  [1, 2],
  [2, 1],
])('a copy converted from %i to %i channels has the target loudness', async (from, to) => {
  openAudio(app, Array(from).fill(tone(0.1)));
  app.prefs.set('matchLoudness', { export: true });
  app.prefs.set('matchLoudnessExport', { channels: to, bitDepth: 32 });
  await app.commands.run('fx.matchLoudness');
  await userEvent.click(button('Export'));
  await expect.element(page.getByText('Exported 1 matched file.')).toBeVisible();
  const [copy] = vi.mocked(download.downloadBlob).mock.lastCall!;
  const { sampleRate, channels } = readWav(new Uint8Array(await copy.arrayBuffer()));
  expect(channels.length).toBe(to);
  const written = { sampleRate, channels: channels.map((samples) => SampleChannel.fromSamples(samples)) };
  expect((await measureLoudness(written)).integrated).toBeCloseTo(-23, 1);
});

test.each([
  ['plays', () => app.play()],
  [
    'is scrubbed',
    () => {
      app.transport.scrubbing = true;
      return app.engine.play();
    },
  ],
])('the live loudness of a mono file is that of the file while it %s', async (_, start) => {
  openAudio(app, [tone(0.1, 5)]);
  await app.commands.run('fx.matchLoudness');
  await start();
  await expect.element(page.getByText(/^Momentary -23\.0/)).toBeVisible();
  app.stop();
});

test('the live loudness includes the beginning of a loop', async () => {
  const stroke = tone(Math.sqrt(0.1), 0.04).concat(SampleChannel.silence(0.36 * rate));
  openAudio(app, [stroke]);
  app.prefs.set('loop', true);
  await app.commands.run('fx.matchLoudness');
  await app.play();
  await expect.element(page.getByText(/^Short-term -23\./)).toBeVisible();
  app.stop();
});
