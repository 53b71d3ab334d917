import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';

/** Inserts opened audio files into a session. If none of them is audio, activates the first one. */
export async function insertOpened(
  app: App,
  opened: readonly AppDocument[],
  place: { clientX?: number; clientY?: number } = {},
): Promise<void> {
  const docs = opened.filter((document) => document instanceof AudioDocument);
  if (docs.length > 0) await app.commands.run('mt.insertFiles', { docs, ...place });
  else if (opened.length > 0) app.activate(opened[0]);
}
