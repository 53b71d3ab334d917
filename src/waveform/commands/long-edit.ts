import { UserError } from '../../core/command';
import { type Checkpoint, runWithProgress } from '../../core/ui/progress';
import type { AudioDocument, EditPlacement } from '../audio-document';
import type { AudioState } from '../state';

/**
 * An edit that takes a while, as one step. What reached the document meanwhile, such as a recording, is never
 * overwritten: the edit fails instead. False when the user cancelled it.
 */
export async function applyLongEdit(
  document: AudioDocument,
  label: string,
  edit: (state: AudioState, checkpoint: Checkpoint) => Promise<AudioState>,
  placement: EditPlacement,
): Promise<boolean> {
  const { state } = document;
  const edited = await runWithProgress(label, (checkpoint) => edit(state, checkpoint));
  if (!edited) return false;
  if (document.state !== state) throw new UserError(`The audio has changed meanwhile. Run ${label} again.`);
  return document.apply(label, edited, placement);
}
