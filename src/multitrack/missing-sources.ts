import { pluralize } from '../core/pluralize';
import { confirmDialog } from '../core/ui/dialog';
import type { SessionDocument } from '../session/document';
import { isMissingEdit, originalSourceId, type PoolSource } from '../session/pool';
import type { Clip } from '../session/records';

/**
 * Returns the missing sources of the selected clips or, without a selection, of all clips. Leaves out renders that can
 * be repeated as soon as their original is found.
 */
export function missingSources(session: SessionDocument): PoolSource[] {
  const { pool, state, clipSelection } = session;
  const clips = clipSelection.length > 0 ? clipSelection : state.clips;
  const editedRenders = clips.map(({ sourceId }) => sourceId).filter((id) => isMissingEdit(pool.get(id)));
  const ids = new Set([...clips.map(originalSourceId), ...editedRenders]);
  return [...ids].flatMap((id) => {
    const source = pool.get(id);
    return source && (source.offline || source.channels.length === 0) ? [source] : [];
  });
}

const maxNames = 5;

/** Asks whether to render a session although clips are offline, and would be silent. */
export async function confirmOfflineClips(clips: readonly Clip[]): Promise<boolean> {
  if (clips.length === 0) return true;
  const names = [...new Set(clips.map(({ name }) => `"${name}"`))];
  const others = names.length - maxNames;
  const listed = names.slice(0, maxNames).join(', ') + (others > 0 ? ` and ${others} more` : '');
  const silent = `${pluralize(clips.length, 'clip')} will be silent, since the media could not be found: ${listed}.`;
  const message = `${silent} To choose it yourself, cancel and use Clip > Link Media.`;
  return confirmDialog({ title: 'Offline Media', message, confirm: 'Continue' });
}
