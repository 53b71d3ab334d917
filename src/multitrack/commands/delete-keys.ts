import type { SessionDocument } from '../../session/document';
import { setClipEnvelope, setTrackAutomation } from '../../session/edits/envelopes';
import { findClip, findTrack } from '../../session/queries';
import { clipEnvelope } from '../view/envelopes';

/** Deletes the selected points of an envelope. Returns false if there are none. */
export function deleteSelectedKeys(session: SessionDocument): boolean {
  const { selectedKeys: keys, state } = session;
  if (!keys) return false;
  const clip = findClip(state, keys.owner);
  const track = findTrack(state, keys.owner);
  if (!clip && !track) return false;
  const points = clip ? clipEnvelope(clip, keys.param) : track!.automation[keys.param];
  const remaining = points.filter((_, index) => !keys.indices.has(index));
  const write = clip ? setClipEnvelope : setTrackAutomation;
  session.selectedKeys = null;
  // The points may already have been removed by an undo.
  if (remaining.length === points.length) return false;
  session.apply('Delete Keyframe', write(state, keys.owner, keys.param, remaining));
  return true;
}
