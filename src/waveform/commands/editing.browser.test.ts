import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { applyLongEdit } from '../../audio/long-edit';
import type { App } from '../../core/app';
import { createMarker } from '../../core/documents/markers';
import { statusFieldTexts } from '../../core/shell/status-fields';
import { createChannel, createEditorApp, openAudio, runWithDialog } from './test-app';

let app: App;
beforeEach(() => {
  app = createEditorApp();
});

test('a delete is exact to the sample, and undo restores the same channel object', async () => {
  const ramp = createChannel(96000, (frame) => frame / 131072);
  const document = openAudio(app, [ramp]);
  document.setSelection(1000, 2000);
  await app.commands.run('edit.delete');
  const around = document.state.channels[0].toArray(999, 1001).map((sample) => sample * 131072);
  expect([document.length, ...around]).toEqual([95000, 999, 2000]);
  expect([document.editRange(), document.cursor]).toEqual([[0, 95000], 1000]);
  expect(app.commands.label('edit.undo')).toBe('Undo Delete');
  await app.commands.run('edit.undo');
  expect(document.state.channels[0]).toBe(ramp);
  expect(app.commands.label('edit.undo')).toBe('Undo');

  app.prefs.set('smoothDelete', true);
  document.setSelection(1000, 2000);
  await app.commands.run('edit.delete');
  expect(document.length).toBe(95000);
  expect(document.state.channels[0].toArray(952, 953)[0] * 131072).toBeCloseTo(957.208, 2);
});

test('with the right channel off, a delete silences the left one and keeps the length', async () => {
  const [left, right] = [createChannel(96000, () => 0.5), createChannel(96000, () => 0.25)];
  const document = openAudio(app, [left, right]);
  document.setSelection(24000, 72000);
  document.setChannelEnabled(1, false);
  await app.commands.run('edit.delete');
  expect(document.length).toBe(96000);
  expect(document.state.channels[1]).toBe(right);
  expect(document.state.channels[0].toArray().filter((sample) => sample === 0)).toHaveLength(48000);
});

test('a tone keeps its pitch when it is pasted into a file of another rate', async () => {
  const tone = (frame: number) => Math.sin((2 * Math.PI * 1000 * frame) / 44100);
  openAudio(app, [createChannel(88200, tone)], { sampleRate: 44100 }).setSelection(0, 44100);
  await app.commands.run('edit.copy');
  const target = openAudio(app, [createChannel(48000, () => 0)]);
  target.setCursor(24000);
  await app.commands.run('edit.paste');
  expect(target.length).toBe(96000);
  expect(target.selection).toMatchObject({ start: 24000, end: 72000 });
  const pasted = target.state.channels[0].toArray(25000, 71000);
  const rises = [...pasted.keys()].filter((i) => i > 0 && pasted[i - 1] < 0 && pasted[i] >= 0);
  const seconds = (rises.at(-1)! - rises[0]) / 48000;
  expect((rises.length - 1) / seconds).toBeCloseTo(1000, 0);
});

test('a paste that is empty after resampling does not replace the selection', async () => {
  openAudio(app, [createChannel(96000, () => 0.5)], { sampleRate: 96000 }).setSelection(0, 1);
  await app.commands.run('edit.copy');
  const target = openAudio(app, [createChannel(8000, () => 0.5)], { sampleRate: 8000 });
  target.setSelection(0, 4000);
  await app.commands.run('edit.paste');
  expect(target.length).toBe(8000);
});

test.each([
  { what: 'both sides of stereo', from: [0, 0.5], into: 1, expected: [0.25] },
  {
    what: 'the centre of 5.1',
    from: [0.25, 0, 0.5, 0, 0, 0],
    into: 2,
    expected: [0.25 + Math.SQRT1_2 / 2, Math.SQRT1_2 / 2],
  },
])('a paste into fewer channels mixes down $what', async ({ from, into, expected }) => {
  openAudio(
    app,
    from.map((level) => createChannel(2000, () => level)),
  ).setSelection(0, 1000);
  await app.commands.run('edit.copy');
  const target = openAudio(
    app,
    Array.from({ length: into }, () => createChannel(10, () => 1)),
  );
  await app.commands.run('edit.paste');
  expect(target.length).toBe(1010);
  const levels = target.state.channels.map((channel) => [...new Set(channel.toArray(0, 1000))]);
  expect(levels).toEqual(expected.map((level) => [expect.closeTo(level)]));
});

test.each(['edit.copyToNew', 'edit.pasteToNew', 'edit.extractChannels'])(
  'files created by %s are unsaved',
  async (command) => {
    const source = openAudio(app, [createChannel(100, () => 0.5), createChannel(100, () => 0.25)]);
    source.setSelection(0, 50);
    await app.commands.run('edit.copy');
    await app.commands.run(command);
    const made = app.documents.filter((document) => document !== source);
    expect(made.map(({ dirty }) => dirty)).toEqual(made.map(() => true));
    expect(made).not.toHaveLength(0);
  },
);

test('extracted channels keep the time reference of the recording', async () => {
  const meta = { bextTimeRef: '1000', bextDescription: 'Scene 42' };
  const source = openAudio(app, [createChannel(100, () => 0.5), createChannel(100, () => 0.25)], { meta });
  source.setSelection(20, 50);
  await app.commands.run('edit.extractChannels');
  const made = app.documents.filter((document) => document !== source);
  const state = { meta: { ...meta, bextTimeRef: '1020' } };
  expect(made).toMatchObject([{ state }, { state }]);
});

test('a conversion keeps the times of markers, and undo restores the sample type', async () => {
  const noise = () => createChannel(441000, (frame) => Math.sin(frame * frame) / 2);
  const document = openAudio(app, [noise(), noise()], {
    sampleRate: 44100,
    info: { bitDepth: 24 },
    markers: [createMarker({ start: 44100 })],
  });
  await runWithDialog(app, 'edit.convertSampleType', async () => {
    await page.getByLabelText('Sample Rate:').fill('48000');
    await page.getByLabelText('Bit Depth:').selectOptions('16');
    await page.getByText('Advanced').last().click();
    await page.getByLabelText('Dither:').selectOptions('No Dither');
  });
  expect([document.length, document.state.markers[0].start, document.info.bitDepth]).toEqual([
    480000, 48000, 16,
  ]);
  for (const converted of document.state.channels) {
    expect(converted.toArray().every((sample) => Number.isInteger(sample * 32768))).toBe(true);
  }
  await app.commands.run('edit.undo');
  const texts = statusFieldTexts(app, { cursor: null, freeBytes: null, dropped: 0 });
  expect(texts).toContain('44100 Hz • 24-bit • Stereo');
});

test('playback stops when undo changes the sample rate', async () => {
  const document = openAudio(app, [createChannel(96000, () => 0)]);
  await runWithDialog(app, 'edit.interpretRate', () =>
    page.getByLabelText('Interpret sample rate as:').fill('24000'),
  );
  expect([document.sampleRate, app.statusMessage]).toEqual([
    24000,
    'Now interpreted at 24000 Hz (slower playback)',
  ]);
  await app.commands.run('transport.play');
  expect(app.engine.playing).toBe(true);
  await app.commands.run('edit.undo');
  expect([document.sampleRate, app.engine.playing]).toEqual([48000, false]);
});

test('converting only the bit depth keeps all six channels of a surround file', async () => {
  const document = openAudio(
    app,
    Array.from({ length: 6 }, (_, i) => createChannel(100, () => i / 10)),
  );
  await runWithDialog(app, 'edit.convertSampleType', async () => {
    await expect
      .element(page.getByText('48000 Hz, 6 Channels, 32-bit Float  →  48000 Hz, 6 Channels'))
      .toBeVisible();
    await page.getByLabelText('Bit Depth:').selectOptions('24');
  });
  expect([document.channelCount, document.info.bitDepth]).toEqual([6, 24]);
});

test('redoing a conversion to mono enables its channel', async () => {
  const document = openAudio(app, [createChannel(1000, () => 0.5), createChannel(1000, () => 0.25)]);
  await runWithDialog(app, 'edit.convertSampleType', () =>
    page.getByLabelText('Channels:').selectOptions('Mono'),
  );
  await app.commands.run('edit.undo');
  document.setChannelEnabled(0, false);
  await app.commands.run('edit.redo');
  document.setSelection(100, 200);
  await app.commands.run('edit.delete');
  expect([document.channelCount, document.length]).toEqual([1, 900]);
});

test('Mix Paste fades the clipboard into the existing audio', async () => {
  openAudio(app, [createChannel(1000, () => 0.25)]).setSelection(0, 1000);
  await app.commands.run('edit.copy');
  const document = openAudio(app, [createChannel(48000, () => 0.4)]);
  document.setCursor(5000);
  await runWithDialog(app, 'edit.mixPaste', async () => {
    await page.getByRole('textbox', { name: 'Existing Audio' }).fill('0');
    await page.getByRole('checkbox', { name: 'Crossfade' }).click();
    await page.getByRole('textbox', { name: 'Crossfade in milliseconds' }).fill('5');
  });
  expect(document.selection).toMatchObject({ start: 5000, end: 6000 });
  const span = document.state.channels[0].toArray(5000, 6000);
  for (const [frame, value] of [
    [0, 0.39969],
    [120, 0.32469],
    [500, 0.25],
    [999, 0.39969],
  ]) {
    expect(span[frame]).toBeCloseTo(value, 5);
  }
});

test('Mix Paste lists the length and channels of each clipboard', async () => {
  const copyChannels = (count: number) => {
    const channels = Array.from({ length: count }, () => createChannel(4800, () => 0.25));
    openAudio(app, channels).setSelection(0, 4800);
    return app.commands.run('edit.copy');
  };
  await copyChannels(2);
  await app.commands.run('edit.clipboard2');
  await copyChannels(6);
  await runWithDialog(app, 'edit.mixPaste', async () => {
    for (const name of ['Clipboard 1: 0.100 s, stereo', 'Clipboard 2: 0.100 s, 6 channels']) {
      await expect.element(page.getByRole('option', { name })).toBeInTheDocument();
    }
  });
});

test('a paste includes markers at their times, but only if all channels are enabled', async () => {
  app.prefs.set('markersWithClipboard', true);
  const markers = [createMarker({ start: 4410, duration: 441, name: 'Hit' })];
  openAudio(app, [createChannel(44100, () => 0)], { sampleRate: 44100, markers }).setSelection(441, 44100);
  await app.commands.run('edit.copy');
  const document = openAudio(app, [createChannel(9600, () => 0), createChannel(9600, () => 0)]);
  document.setCursor(480);
  await app.commands.run('edit.paste');
  expect(document.state.markers).toMatchObject([{ start: 4800, duration: 480, name: 'Hit' }]);
  document.setChannelEnabled(0, false);
  await app.commands.run('edit.paste');
  expect(document.state.markers).toHaveLength(1);
});

test('Revert restores the saved state, even if it is no longer in the history', async () => {
  const document = openAudio(app, [createChannel(100, () => 0.5)]);
  const change = () => {
    document.setSelection(0, 10);
    return app.commands.run('edit.delete');
  };
  const revert = async () => {
    const running = app.commands.run('file.revert');
    await page.getByRole('button', { name: 'Revert' }).click();
    await running;
  };
  await change();
  document.markSaved();
  await change();
  await revert();
  expect([document.length, document.dirty, document.history.index]).toEqual([90, false, 1]);

  app.prefs.set('historyLimit', 10);
  for (let i = 0; i < 8; i++) await change();
  document.markSaved();
  const saved = document.length;
  await app.commands.run('edit.undo');
  await change();
  await change();
  document.history.undo();
  // Stands for a spectral selection, which restricts all other edits.
  document.filters.push(({ before }) => before);
  await revert();
  expect([document.length, document.dirty, document.history.undoLabel]).toEqual([saved, false, 'Revert']);
});

test('a long edit is rejected if the document has changed meanwhile', async () => {
  const document = openAudio(app, [createChannel(100, () => 0)]);
  const recorded = { ...document.state, channels: [createChannel(200, () => 1)] };
  const edit = applyLongEdit(
    document,
    'Convert',
    async (state) => {
      document.history.amend(recorded);
      return { ...state };
    },
    {},
  );
  await expect(edit).rejects.toThrow('changed meanwhile');
  expect(document.state).toBe(recorded);
});

test('Insert Silence inserts the typed duration at the selection', async () => {
  const document = openAudio(app, [createChannel(1000, () => 1)]);
  document.setSelection(400, 600);
  await runWithDialog(app, 'edit.insertSilence', () => page.getByLabelText('Duration:').fill('0:00.500'));
  expect([document.length, document.editRange()]).toEqual([25000, [400, 24400]]);
});
