import type { SessionDocument } from '../session/document';
import { originalSourceId, type PoolSource } from '../session/pool';

/** What the selected clips, or all where none is selected, were made from and is not there. Each once. */
export function missingSources(session: SessionDocument): PoolSource[] {
  const { pool, state, clipSelection } = session;
  const clips = clipSelection.length > 0 ? clipSelection : state.clips;
  const ids = new Set(clips.map(originalSourceId));
  return [...ids].flatMap((id) => {
    const source = pool.get(id);
    return source && (source.offline || source.channels.length === 0) ? [source] : [];
  });
}
