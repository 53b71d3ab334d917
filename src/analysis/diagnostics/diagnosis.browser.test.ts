import { expect, test } from 'vitest';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { Diagnosis } from './diagnosis';
import { InlineJob } from './inline-job';

const rate = 48000;

test.each(['scanning', 'repairing'])(
  'an edit made while %s stays, and outdated results are not applied',
  async (doing) => {
    const app = createEditorApp();
    const clipped = createChannel(rate, (i) => Math.max(-0.8, Math.min(0.8, 1.2 * Math.sin(i / 76))));
    const file = openAudio(app, [clipped]);
    const job = new InlineJob('Progress', () => {});
    const diagnosis = new Diagnosis(app, job, () => {});
    diagnosis.choose('declipper');
    if (doing === 'repairing') await diagnosis.scan(false);
    const work =
      doing === 'repairing' ? diagnosis.applyAction(diagnosis.results!.problems) : diagnosis.scan(false);
    await file.apply('Cut', { ...file.state, channels: [clipped.slice(0, 100)] });
    const { state } = file;
    expect(await work).toBe(false);
    expect([file.state, diagnosis.results]).toEqual([state, null]);
    expect(job.caption).toMatch(/^The file changed/);
  },
);

test('the results of a file return when it is activated again', async () => {
  const app = createEditorApp();
  const file = openAudio(app, [createChannel(3 * rate, (i) => (i < rate ? 0.5 : 0))]);
  const diagnosis = new Diagnosis(app, new InlineJob('Progress', () => {}), () => {});
  diagnosis.choose('deleteSilence');
  const scan = diagnosis.scan(false);
  openAudio(app, [createChannel(rate, () => 0.5)], { name: 'other.wav' });
  await scan;
  expect(diagnosis.results).toBe(null);
  app.activate(file);
  expect(diagnosis.results!.problems).toHaveLength(1);
  await app.closeDocument(file);
  expect(diagnosis.results).toBe(null);
});

test('a spectral selection does not restrict repairs', async () => {
  const app = createEditorApp();
  const file = openAudio(app, [createChannel(rate, (i) => Math.max(-0.8, Math.min(0.8, Math.sin(i / 76))))]);
  const job = new InlineJob('Progress', () => {});
  const diagnosis = new Diagnosis(app, job, () => {});
  diagnosis.choose('declipper');
  await diagnosis.scan(false);
  // Rejects every change, like a spectral selection that the problems don't touch.
  file.filters.push(({ before }) => before);
  const { problems } = diagnosis.results!;
  expect(await diagnosis.applyAction(problems)).toBe(true);
  expect(job.caption).toMatch(/: done\./);
  expect(file.dirty).toBe(true);
});

test('closing a file cancels its scan', async () => {
  const app = createEditorApp();
  const file = openAudio(app, [createChannel(60 * rate, (i) => Math.sin(i / 20))]);
  const job = new InlineJob('Progress', () => {});
  const scan = new Diagnosis(app, job, () => {}).scan(false);
  await app.closeDocument(file);
  expect(await scan).toBe(false);
  expect(job.caption).toBe('Scan cancelled.');
});
