import type { AudioDocument } from '../audio/audio-document';
import type { AudioState } from '../audio/state';
import { untilAborted } from '../core/until-aborted';
import { runFileTask } from './file-task';

/**
 * Returns the state to write to a file. Waits for edits that are still being computed, such as a loudness match. Null
 * if the user cancels.
 */
export async function settledState(document: AudioDocument): Promise<AudioState | null> {
  return (await waitForEdits(document)) ? document.state : null;
}

/** Waits for edits of a document that are still being computed. Resolves to false if the user cancels. */
export async function waitForEdits(document: AudioDocument): Promise<boolean> {
  if (document.pendingWork.length === 0) return true;
  const settled = document.whenSettled().then(() => true);
  const isSettled = await runFileTask(
    `Finishing edits of ${document.name}`,
    (_, signal) => untilAborted(settled, signal),
    { indeterminate: true, allowsSave: true },
  );
  return isSettled !== null;
}
