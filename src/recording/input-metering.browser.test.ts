import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import { createEditorApp, openAudio } from '../waveform/commands/test-app';
import { buildDevicesSection } from './devices-section';
import { registerRecording } from './registration';

let app: App;
const meterInput = vi.fn();

beforeEach(() => {
  app = createEditorApp();
  registerRecording(app);
  app.meterInput = meterInput;
});
afterEach(() => app.engine.closeInput());

const toggle = () => app.commands.run('transport.meterInput');

test('keeps the input open across recordings, until it is turned off', async () => {
  await toggle();
  expect(app.commands.isChecked('transport.meterInput')).toBe(true);
  openAudio(app, [SampleChannel.empty()]);
  await app.commands.run('transport.record');
  await app.commands.run('transport.record');
  expect([app.inputMetering, app.engine.input?.stream.active]).toEqual([true, true]);
  expect(meterInput).toHaveBeenLastCalledWith(true);
  await toggle();
  expect([app.inputMetering, app.engine.input]).toEqual([false, null]);
  expect(meterInput).toHaveBeenLastCalledWith(false);
});

test('ends when its device is disconnected', async () => {
  await toggle();
  app.engine.input!.stream.getAudioTracks()[0].dispatchEvent(new Event('ended'));
  expect([app.inputMetering, meterInput.mock.lastCall]).toEqual([false, [false]]);
});

test('switches to another device when it is chosen', async () => {
  await toggle();
  const first = app.engine.input;
  const section = buildDevicesSection(app);
  const select = section.querySelector<HTMLSelectElement>('[aria-label="Default input device"]')!;
  await expect.poll(() => select.options.length).toBeGreaterThan(1);
  expect([...select.options].map(({ value }) => value)).not.toContain('default');
  select.selectedIndex = 1;
  select.dispatchEvent(new Event('change'));
  await expect.poll(() => app.engine.input && app.engine.input !== first).toBe(true);
  const { deviceId } = app.engine.input!.stream.getAudioTracks()[0].getSettings();
  expect([app.prefs.get('inputDevice'), first!.stream.active]).toEqual([deviceId, false]);
  expect(section.textContent).toMatch(/Output Latency:\d+\.\d ms at 48000 Hz/);
});
