import { page } from 'vitest/browser';
import { AudioDocument, type AudioDocumentOptions } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import { App } from '../../core/app';
import type { CommandArguments } from '../../core/command';
import { Prefs } from '../../core/prefs';
import { registerCore } from '../../core/registration';
import { AudioEngine } from '../../engine/engine';
import { registerTimeline } from '../../timeline/registration';
import { registerEditor } from '../registration';

/** Creates an App with the commands of the editor. */
export function createEditorApp(): App {
  const app = new App(new AudioEngine(), new Prefs(null));
  registerCore(app);
  registerTimeline(app);
  registerEditor(app);
  return app;
}

export function createChannel(length: number, sample: (frame: number) => number): SampleChannel {
  return SampleChannel.fromSamples(Float32Array.from({ length }, (_, i) => sample(i)));
}

export function openAudio(
  app: App,
  channels: SampleChannel[],
  options: Partial<AudioDocumentOptions> = {},
): AudioDocument {
  return app.addDocument(new AudioDocument({ name: 'take.wav', sampleRate: 48000, channels, ...options }));
}

/** Runs a command that opens a dialog, fills it in with `answer`, and confirms with OK. */
export async function runWithDialog(
  app: App,
  id: string,
  answer: () => Promise<void>,
  args?: CommandArguments,
): Promise<void> {
  const running = app.commands.run(id, args);
  await answer();
  await page.getByRole('button', { name: 'OK' }).click();
  await running;
}
