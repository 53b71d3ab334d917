import type { AppDocument } from './document';

/**
 * Has a document's saves run one after the other, so that the last state is the one that stays. Each gets the one before
 * it, which may still be under way, to wait for.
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
