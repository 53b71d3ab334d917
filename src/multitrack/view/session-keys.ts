import { scrollToFrame } from '../../core/documents/scroll-to-frame';
import { announce } from '../../core/ui/toast';
import { audioTypes } from '../../session/assistant/choices';
import { audioTracks, clipEnd, clipsOnVisibleTracks, findTrack } from '../../session/queries';
import type { Clip } from '../../session/records';
import type { MultitrackView } from './multitrack-view';

/** Handles the keys that only sessions have. Returns false for other keys. */
export function handleSessionKey(view: MultitrackView, event: KeyboardEvent): boolean {
  if (event.ctrlKey || event.metaKey) return false;
  const { doc, app } = view;
  const { key, altKey, shiftKey } = event;
  if ((key === 'ArrowUp' || key === 'ArrowDown') && !altKey)
    app.commands.run(key === 'ArrowUp' ? 'mt.selectPreviousTrack' : 'mt.selectNextTrack');
  else if (key === 'Tab' && !altKey) {
    if (!selectNextClip(view, shiftKey ? -1 : 1)) return false;
  } else if (key === 'Enter' && doc.selectedClips.size > 0) app.commands.run('clip.editSource');
  else if (key === 'F2' && doc.selectedClips.size > 0) app.commands.run('clip.rename');
  else return false;
  event.preventDefault();
  event.stopPropagation();
  return true;
}

/** Returns false after the last clip and before the first one, where Tab moves the focus. */
function selectNextClip(view: MultitrackView, by: number): boolean {
  const { doc } = view;
  const { state, selectedClips } = doc;
  const rows = new Map(audioTracks(state).map(({ id }, row) => [id, row]));
  const rowOf = ({ trackId }: Clip) => rows.get(trackId) ?? 0;
  const clips = clipsOnVisibleTracks(state).toSorted((a, b) => a.start - b.start || rowOf(a) - rowOf(b));
  const index = clips.findIndex(({ id }) => selectedClips.has(id));
  const clip = index < 0 && by < 0 ? undefined : clips[index + by];
  if (!clip) return false;
  doc.selectClips([clip.id]);
  view.revealTrack(clip.trackId);
  scrollToFrame(doc, clip.start);
  announce(describeClip(view, clip));
  return true;
}

/** Returns the name, track and time of a clip for screen readers. */
export function describeClip({ app, doc }: MultitrackView, clip: Clip): string {
  const type = audioTypes.find(({ id }) => id === clip.soundAssistant?.type);
  const time = (frame: number) => app.formatTime(frame, doc.sampleRate);
  const track = findTrack(doc.state, clip.trackId)?.name;
  const what = `Clip ${clip.name}${type ? ` (${type.label})` : ''}`;
  return `${what} on ${track}, ${time(clip.start)} to ${time(clipEnd(clip))}`;
}
