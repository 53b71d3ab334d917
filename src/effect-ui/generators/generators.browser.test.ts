import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import { registerFiles } from '../../files/registration';
import { registerGenerators } from './registration';

let app: App;
beforeEach(() => {
  document.body.replaceChildren();
  app = new App(new AudioEngine(), new Prefs(null));
  registerGenerators(app);
});

const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }));

async function type(name: string, value: string): Promise<void> {
  await userEvent.click(page.getByRole('spinbutton', { name, exact: true }));
  await userEvent.keyboard(`${value}{Enter}`);
}

test('without a file, a tone creates one, which is modified and selected', async () => {
  registerFiles(app);
  const done = app.commands.run('gen.tones');
  // Without a sweep, the arrow keys can't reach the tab End either.
  await userEvent.click(page.getByRole('tab', { name: 'Start' }));
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(page.getByRole('tab', { name: 'Start' })).toHaveAttribute('aria-selected', 'true');
  await userEvent.keyboard(' ');
  await expect.element(page.getByRole('button', { name: 'Stop preview' })).toBeVisible();
  await press('OK');
  await done;
  const file = activeAudioDocument(app)!;
  expect(file).toMatchObject({ name: 'Tones', length: 240000, channelCount: 2, dirty: true });
  expect(file.selection).toMatchObject({ start: 0, end: 240000 });
  expect(file.state.channels[1].toArray(27, 28)[0]).toBeCloseTo(0.501125, 5);
});

test('silence is inserted at the cursor with the exact length, and replaces nothing', async () => {
  const samples = new Float32Array(96000).fill(0.5);
  const channels = [SampleChannel.fromSamples(samples)];
  const file = app.addDocument(new AudioDocument({ name: 'File', sampleRate: 48000, channels }));
  file.setSelection(24000, 72000);
  file.setCursor(24000);
  const done = app.commands.run('gen.silence');
  await type('Duration', '2');
  await press('OK');
  await done;
  expect(file.length).toBe(3 * 96000 - 96000);
  const all = file.state.channels[0].toArray(0, file.length);
  expect(all.filter((sample) => sample === 0.5)).toHaveLength(96000);
  expect(all[24000]).toBe(0);
});

test('sound goes into the file that it was requested for, or into a new one if that was closed', async () => {
  const addFile = (name: string) =>
    app.addDocument(new AudioDocument({ name, sampleRate: 8000, channels: [SampleChannel.silence(8000)] }));
  const requested = addFile('Requested');
  const other = addFile('Other');
  const generate = async (command: string, meanwhile: () => unknown) => {
    app.activate(requested);
    const done = app.commands.run(command);
    await expect.element(page.getByRole('button', { name: 'OK' })).toBeVisible();
    await meanwhile();
    await press('OK');
    await done;
  };
  await generate('gen.tones', () => app.activate(other));
  await generate('gen.silence', () => app.activate(other));
  expect([requested.length, app.active]).toEqual([8000 * (1 + 5 + 1), requested]);
  await generate('gen.noise', () => app.closeDocument(requested, { force: true }));
  expect(app.active).toMatchObject({ name: 'Noise', length: 8000, sampleRate: 8000, channelCount: 1 });
  expect(other.length).toBe(8000);
});

test('a tone that replaces a selection has its exact length, regardless of the preset', async () => {
  const samples = new Float32Array(96000).fill(0.5);
  const channels = [SampleChannel.fromSamples(samples)];
  const file = app.addDocument(new AudioDocument({ name: 'File', sampleRate: 48000, channels }));
  const place = (where: string) => userEvent.selectOptions(page.getByLabelText('Placement'), where);
  file.setSelection(24000, 50123);
  const inserted = app.commands.run('gen.tones');
  await place('Insert at Playhead');
  await press('OK');
  await inserted;
  expect(file.length).toBe(96000 + 240000);
  file.history.goTo(0);
  file.setSelection(24000, 50123);
  const done = app.commands.run('gen.tones');
  await place('Replace Selection');
  await userEvent.selectOptions(page.getByLabelText('Presets'), '1 kHz Reference at -18 dB');
  await press('OK');
  await done;
  const made = file.state.channels[0].toArray();
  expect([made.length, made.filter((sample) => sample === 0.5).length]).toEqual([96000, 96000 - 26123]);
});

test('generating long noise shows its progress, and Cancel places nothing', async () => {
  const done = app.commands.run('gen.noise');
  await type('Duration', '3600');
  await press('OK');
  const bar = page.getByRole('progressbar', { name: 'Generate Noise' });
  await expect.poll(() => (bar.query() as HTMLProgressElement)?.value).toBeGreaterThan(0);
  await press('Cancel');
  await done;
  expect(app.documents).toHaveLength(0);
});

test('preview and result of a speech need one request, and the speed is applied', async () => {
  const spoken: unknown[] = [];
  const tone = Float32Array.from({ length: 48000 }, (_, i) => Math.sin(i / 20) * 0.5);
  registerFiles(app);
  const ai = {
    async txt2speech(...request: unknown[]) {
      spoken.push(request);
      return { src: URL.createObjectURL(app.files!.encodeWav([tone], 48000)) };
    },
  };
  vi.stubGlobal('ombrix', { auth: { isSignedIn: () => true }, ai });
  app.prefs.set('speechSettings', { ...app.prefs.get('speechSettings'), speed: 200 });
  const done = app.commands.run('gen.speech');
  await press('Generate');
  await expect.element(page.getByText('Type some text to speak.')).toBeVisible();
  await userEvent.fill(page.getByRole('textbox', { name: 'Text to speak' }), 'Hello');
  await press('Preview speech');
  await expect.poll(() => spoken.length).toBe(1);
  await expect.element(page.getByText('Generating...')).not.toBeInTheDocument();
  await press('Generate');
  await done;
  vi.unstubAllGlobals();
  expect(spoken).toEqual([
    ['Hello', { provider: 'aws-polly', voice: 'Joanna', language: 'en-US', engine: 'standard' }],
  ]);
  expect(activeAudioDocument(app)).toMatchObject({ name: 'Speech', length: 24000 });
});
