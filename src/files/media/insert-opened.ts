import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';

/** Puts files that were opened for it into a session. Where none of them is sound, the first one is shown instead. */
export async function insertOpened(
  app: App,
  opened: readonly AppDocument[],
  place: { clientX?: number; clientY?: number } = {},
): Promise<void> {
  const docs = opened.filter((document) => document instanceof AudioDocument);
  if (docs.length > 0) await app.commands.run('mt.insertFiles', { docs, ...place });
  else if (opened.length > 0) app.activate(opened[0]);
}
