import type { AppDocument } from './document';

/**
 * Runs the saves of a document one after the other, so that the latest state is the one that remains. `save` gets the
 * promise of the previous one, if that is still running, to wait for.
 */
export async function queueSave(
  document: AppDocument,
  save: (earlier: Promise<boolean> | undefined) => Promise<boolean>,
): Promise<boolean> {
  const saving = save(document.saving);
  document.saving = saving;
  try {
    return await saving;
  } finally {
    if (document.saving === saving) document.saving = undefined;
  }
}
