import type { App } from '../core/app';
import { createMarker, type Marker, markersInRange, sortMarkers } from '../core/documents/markers';
import { AudioDocument } from './audio-document';
import { type AudioClip, extractRange } from './edits';
import type { AudioState } from './state';

/** Copied audio. The clipboard may also hold what other editors have copied. */
export interface AudioClipboard extends AudioClip {
  readonly type: 'audio';
  /** Relative to the start of the clip. */
  readonly markers?: readonly Marker[];
}

export function isAudioClipboard(content: unknown): content is AudioClipboard {
  return (content as AudioClipboard | null)?.type === 'audio';
}

/** The selection of the enabled channels. Copies no samples. */
export function copyToClipboard(app: App, { state, selection, channelMask }: AudioDocument): AudioClipboard {
  const { start, end } = selection;
  const markers = app.prefs.get('markersWithClipboard') && markersInRange(state.markers, start, end);
  return { type: 'audio', ...extractRange(state, start, end, channelMask), ...(markers && { markers }) };
}

/** Adds the clipboard's markers to pasted audio, if the setting for that is on. */
export function pasteClipboardMarkers(
  app: App,
  state: AudioState,
  { markers, sampleRate }: AudioClipboard,
  position: number,
): AudioState {
  if (!markers || !app.prefs.get('markersWithClipboard')) return state;
  return insertMarkersFrom(state, { markers, sampleRate }, position);
}

/** Adds the markers of audio that was inserted at a position, converted to the sample rate of the state. */
export function insertMarkersFrom(
  state: AudioState,
  from: Pick<AudioState, 'markers' | 'sampleRate'>,
  position: number,
): AudioState {
  if (from.markers.length === 0) return state;
  const ratio = state.sampleRate / from.sampleRate;
  const inserted = from.markers.map((marker) =>
    createMarker({ ...marker, start: position + marker.start * ratio, duration: marker.duration * ratio }),
  );
  return { ...state, markers: sortMarkers([...state.markers, ...inserted]) };
}

export function newDocumentFromClip(
  app: App,
  clip: Omit<AudioClipboard, 'type'>,
  name = 'Untitled',
): AudioDocument {
  const { sampleRate, channels, markers = [] } = clip;
  const keptMarkers = app.prefs.get('markersWithClipboard') ? markers.map(createMarker) : [];
  const document = new AudioDocument({
    name: app.uniqueName(name),
    sampleRate,
    channels,
    markers: keptMarkers,
  });
  if (document.length > 0) document.savedState = null;
  return app.addDocument(document);
}
