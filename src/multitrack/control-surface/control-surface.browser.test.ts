import { afterEach, expect, test, vi } from 'vitest';
import { preferenceSections } from '../../core/prefs/preference-section';
import { createEditorApp } from '../../waveform/commands/test-app';
import { registerControlSurface } from './registration';

const port = (id: string) => ({ id, name: `Desk ${id}`, send: vi.fn(), onmidimessage: null as unknown });

/** Creates an app with a connected surface, and a function that sends messages from its controls. */
function plugIn() {
  const input = port('in');
  const output = port('out');
  const access = {
    inputs: new Map([['in', input]]),
    outputs: new Map([['out', output]]),
    onstatechange: () => undefined,
  };
  vi.spyOn(navigator, 'requestMIDIAccess').mockResolvedValue(access as unknown as MIDIAccess);
  const app = createEditorApp();
  registerControlSurface(app);
  const surface = app.controlSurface!;
  const send = (...data: number[]) =>
    (input.onmidimessage as ((event: object) => void) | null)?.({ data: new Uint8Array(data) });
  const settings = app.prefs.get('controlSurface');
  const turnOn = async (change: object) => {
    app.prefs.set('controlSurface', { ...settings, enabled: true, ...change });
    await expect.poll(() => surface.status.text).not.toBe('Off');
  };
  return { access, app, input, output, send, surface, turnOn };
}

afterEach(() => {
  vi.restoreAllMocks();
});

test('runs commands for a surface, updates its lights, and reconnects after it was unplugged', async () => {
  const { access, app, input, output, send, surface, turnOn } = plugIn();
  expect(navigator.requestMIDIAccess).not.toHaveBeenCalled();
  await turnOn({ output: 'out' });
  expect(surface.status.text).toBe('Listening to Desk in');

  send(0x90, 86, 127);
  expect(app.loop).toBe(true);
  await expect.poll(() => output.send.mock.calls).toContainEqual([[0x90, 86, 127]]);

  access.inputs.delete('in');
  access.onstatechange();
  await expect.poll(() => surface.status.text).toBe('No MIDI input connected.');
  access.inputs.set('in', input);
  access.onstatechange();
  await expect.poll(() => surface.status.text).toBe('Listening to Desk in');
  send(0x90, 86, 127);
  expect(app.loop).toBe(false);
});

test('sends only changes to the surface, but all lights after a button was pressed', async () => {
  const { app, output, send, turnOn } = plugIn();
  await turnOn({ output: 'out' });
  await expect.poll(() => output.send.mock.calls.length).toBeGreaterThan(40);
  const all = output.send.mock.calls.length;
  output.send.mockClear();
  app.prefs.set('loop', true);
  await expect.poll(() => output.send.mock.calls).toEqual([[[0x90, 86, 127]]]);
  output.send.mockClear();
  send(0x90, 0, 127);
  await expect.poll(() => output.send.mock.calls.length).toBe(all);
});

test('listens to no other device while the selected one is missing', async () => {
  const { surface, turnOn } = plugIn();
  await turnOn({ input: 'unplugged' });
  expect(surface.status.text).toBe('No MIDI input connected.');
});

test('reports that MIDI access was denied, and requests it again the next time', async () => {
  const { surface, turnOn } = plugIn();
  vi.mocked(navigator.requestMIDIAccess).mockRejectedValueOnce(new DOMException('', 'SecurityError'));
  await turnOn({});
  expect(surface.status.text).toBe('MIDI access was not allowed.');
  await surface.connect();
  expect(surface.status.text).toBe('Listening to Desk in');
});

test('ignores stored mappings to commands that cannot be learned', async () => {
  const { app, send, turnOn } = plugIn();
  const run = vi.fn();
  app.commands.register([{ id: 'danger.run', label: 'Danger', run }]);
  await turnOn({
    protocol: 'learn',
    mappings: { 'note:0:1': 'cmd:danger.run', 'note:0:2': 'cmd:transport.loop' },
  });
  send(0x90, 1, 127);
  send(0x90, 2, 127);
  expect([run.mock.calls.length, app.loop]).toEqual([0, true]);
});

test('maps a control to an action when it is moved', async () => {
  const { app, send, surface, turnOn } = plugIn();
  await turnOn({ protocol: 'learn' });
  const pageAbort = new AbortController();
  const el = [...preferenceSections].at(-1)!.build(app, pageAbort.signal);
  const button = (name: string) => el.querySelector<HTMLButtonElement>(`[aria-label="${name}"]`)!;

  button('Learn Loop Playback').click();
  expect(button('Move a control... Loop Playback').textContent).toBe('Move a control...');
  send(0xb0, 20, 127);
  await expect
    .poll(() => button('Learn Loop Playback').closest('tr')!.textContent)
    .toContain('CC 20, channel 1');
  expect(app.loop).toBe(false);
  send(0xb0, 20, 0);
  send(0xb0, 20, 127);
  expect(app.loop).toBe(true);

  // A touch-sensitive fader sends a note before it moves.
  button('Learn Master Volume').click();
  send(0x90, 104, 127);
  send(0xe0, 0, 64);
  await expect
    .poll(() => button('Learn Master Volume').closest('tr')!.textContent)
    .toContain('Pitch bend, channel 1');

  // Closing the page cancels learning.
  const learned = surface.learn();
  pageAbort.abort();
  expect(await learned).toBeUndefined();
});
