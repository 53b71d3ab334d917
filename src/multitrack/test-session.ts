import { onTestFinished } from 'vitest';
import type { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import { SessionDocument } from '../session/document';
import { type ClipSeed, createClip } from '../session/records';
import { createChannel } from '../waveform/commands/test-app';
import { createEditorOnPage, nextFrames } from '../waveform/view/test-view';
import { registerMultitrack } from './registration';
import type { MultitrackView } from './view/multitrack-view';

/** Adds a source with a constant signal. Default: one second at 0.5. */
export function addConstantSource(session: SessionDocument, level = 0.5, seconds = 1): string {
  const tone = createChannel(seconds * session.sampleRate, () => level);
  return session.addSource({ name: 'Tone', channels: [tone] });
}

/** Replaces the audio of a source, as an edit of its file does. */
export function replaceSourceAudio(
  session: SessionDocument,
  id: string,
  channels: readonly SampleChannel[],
): void {
  session.pool.updateFromFile(id, { name: 'Tone', channels });
}

/** Creates a session with these clips. Default: on the first track, with one second of a constant signal. */
export function createSession(...clips: Partial<ClipSeed>[]): SessionDocument {
  const session = new SessionDocument();
  const { state, sampleRate: length } = session;
  const common = { trackId: state.tracks[0].id, sourceId: addConstantSource(session), length };
  session.history.amend({ ...state, clips: clips.map((clip) => createClip({ ...common, ...clip })) });
  session.markSaved();
  return session;
}

/** Creates an App with a session on the page, and waits until it is drawn. */
export async function showSession(
  ...clips: Partial<ClipSeed>[]
): Promise<{ app: App; session: SessionDocument; view: MultitrackView }> {
  const app = await createEditorOnPage();
  registerMultitrack(app);
  await app.multitrack!.prepare();
  const session = app.addDocument(createSession(...clips));
  onTestFinished(() => app.stop());
  await nextFrames(2);
  return { app, session, view: app.currentView as MultitrackView };
}

/** Shows a panel over the page until the end of the test. */
export function showPanel({ el, show }: PanelInstance): void {
  const place = {
    position: 'fixed',
    inset: '0',
    width: '340px',
    height: '400px',
    overflow: 'auto',
    zIndex: '9',
  };
  Object.assign(el.style, place);
  document.body.append(el);
  onTestFinished(() => el.remove());
  show?.();
}
