import { expect, test } from 'vitest';
import { AudioDocument } from './audio-document';
import { deleteRange } from './edits';
import { historyBytes, trimHistory } from './history-memory';
import { SampleChannel } from './samples';

test('drops the oldest undo steps above the limit, except the saved and the current state', async () => {
  const make = () => SampleChannel.fromSamples(new Float32Array(1000));
  const document = new AudioDocument({ name: 'File', sampleRate: 48000, channels: [make()] });
  for (const label of ['One', 'Two', 'Three', 'Four']) {
    await document.apply(label, { ...document.state, channels: [make()] });
    if (label === 'Two') document.markSaved();
  }
  expect(historyBytes([document])).toBe(4 * 4000);
  expect(trimHistory([document], 9000)).toBe(true);
  expect(document.history.entries.map(({ label }) => label)).toEqual(['Two', 'Three', 'Four']);
  trimHistory([document], 0);
  expect(document.history.entries.map(({ label }) => label)).toEqual(['Two', 'Four']);
  expect(document.history.undo()).toBe(true);
  expect(document.dirty).toBe(false);
});

test('keeps some small undo steps if the saved state alone exceeds the limit', async () => {
  const make = () => SampleChannel.fromSamples(new Float32Array(1000));
  const document = new AudioDocument({ name: 'Three Hours', sampleRate: 48000, channels: [make()] });
  const effect = async (label: string) => {
    await document.apply(label, { ...document.state, channels: [make()] });
    trimHistory([document], 3000);
  };
  const cut = async (label: string) => {
    await document.apply(label, deleteRange(document.state, 10, 20));
    trimHistory([document], 3000);
  };
  const steps = () => document.history.entries.map(({ label }) => label);
  await effect('Normalize');
  for (const label of ['Cut 1', 'Cut 2', 'Cut 3']) await cut(label);
  expect(steps()).toEqual(['Open', 'Normalize', 'Cut 1', 'Cut 2', 'Cut 3']);
  document.history.undo();
  expect(document.length).toBe(980);
  await effect('Reverb');
  expect(steps()).toEqual(['Open', 'Reverb']);
});
