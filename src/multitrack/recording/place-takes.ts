import { AudioDocument } from '../../audio/audio-document';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { createMarker, markersInRange } from '../../core/documents/markers';
import { stripExtension } from '../../core/file-names';
import type { FrameRange } from '../../core/frame-range';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import { highestZ } from '../../session/edits/clips';
import { findTrack } from '../../session/queries';
import { type Clip, createClip, type Track } from '../../session/records';
import { sourceFromDocument } from '../../session-work/media/linked-sources';
import { addTakes, lastCompleteTake, splitTakes, type TakeSlice } from './takes';

/** Recordings of at most this length are treated as a mistake. */
const minFrames = 16;

/** The tracks and the range of a session that a recording goes to. */
export interface RecordingPlace {
  readonly session: SessionDocument;
  /** The tracks that were armed when the recording started. */
  readonly armed: readonly Track[];
  /** The frame at which playback starts. */
  readonly from: number;
  readonly punch: FrameRange | null;
  readonly loop: boolean;
}

/** Puts a recording that starts at `from` on its tracks. Each take becomes a clip and a file. */
export async function placeTakes(
  app: App,
  { session, armed, from, punch, loop }: RecordingPlace,
  channels: readonly SampleChannel[],
) {
  const [{ length }] = channels;
  if (length <= minFrames) {
    app.notify('Nothing was recorded.');
    return null;
  }
  const slices = splitTakes(length, from, punch, loop, session.sampleRate);
  if (slices.length === 0) {
    app.notify('Recording stopped before the selection.');
    return null;
  }
  const tracks = armed.flatMap(({ id }) => findTrack(session.state, id) ?? []);
  const { mono, stereo } = cutTakes(channels, slices);
  const audioFor = (track: Track) => (track.channels === 1 ? mono : stereo);
  const open = (track: Track) => openFiles(app, session, track, slices, audioFor(track));
  const files = tracks.map(open);
  // The takes of deleted tracks stay as files if no remaining track has all their channels.
  const stored = new Set(tracks.map(audioFor));
  const deleted = stored.has(stereo) ? [] : armed.filter((track) => !stored.has(audioFor(track)));
  const unplacedFiles = deleted.flatMap(open);
  if (tracks.length > 0 && app.documents.includes(session)) {
    await addClips(app, session, tracks, files, slices);
  }
  const fileNames = unplacedFiles.map(({ name }) => `"${name}"`);
  if (fileNames.length > 0)
    app.notify(`The track is gone. The take is in ${fileNames.join(', ')}.`, { warning: true });
  const count = slices.length > 1 ? slices.length : tracks.length + deleted.length;
  // Deferred, or the recorder's status message would replace it.
  setTimeout(announce, 0, count === 1 ? 'Recorded 1 take' : `Recorded ${count} takes`);
  // Audio before the first take and after the last one is dropped.
  const frames = slices.reduce((sum, { length: sliceLength }) => sum + sliceLength, 0);
  return { document: files.flat()[0] ?? unplacedFiles[0], frames, sampleRate: session.sampleRate };
}

/**
 * Returns the channels of each take, for mono and for stereo tracks. Tracks share them, so that backups and archives
 * contain them once.
 */
function cutTakes([left, right = left]: readonly SampleChannel[], slices: readonly TakeSlice[]) {
  const cut = (channels: readonly SampleChannel[]) =>
    slices.map(({ start, length }) => channels.map((channel) => channel.slice(start, start + length)));
  return { mono: cut([left]), stereo: cut([left, right]) };
}

function openFiles(
  app: App,
  session: SessionDocument,
  track: Track,
  slices: readonly TakeSlice[],
  takes: readonly (readonly SampleChannel[])[],
): AudioDocument[] {
  return slices.map(({ length, at }, index) => {
    const number = slices.length > 1 ? ` ${index + 1}` : '';
    const markers = app.prefs.get('markersInMixdowns')
      ? markersInRange(session.state.markers, at, at + length).map(createMarker)
      : [];
    const file = new AudioDocument({
      name: app.uniqueName(`${track.name}_Take${number}`, '.wav'),
      sampleRate: session.sampleRate,
      channels: takes[index],
      markers,
      info: { bitDepth: 32, format: 'wav' },
    });
    file.savedState = null;
    return app.addDocument(file, { activate: false });
  });
}

/** Adds a clip for each take. The audible one is on top. */
async function addClips(
  app: App,
  session: SessionDocument,
  tracks: readonly Track[],
  files: readonly (readonly AudioDocument[])[],
  slices: readonly TakeSlice[],
): Promise<void> {
  const sources = await Promise.all(files.flat().map((file) => sourceFromDocument(session, file)));
  const z = highestZ(session.state);
  const audibleIndex = lastCompleteTake(slices);
  const clips = tracks.map(({ id: trackId }, row) =>
    slices.map(({ length, at: start }, index): Clip => {
      const name = stripExtension(files[row][index].name);
      const sourceId = sources[row * slices.length + index];
      return createClip({
        trackId,
        sourceId,
        name,
        start,
        length,
        z: index === audibleIndex ? z + slices.length : z + index,
      });
    }),
  );
  app.activate(session);
  session.apply(slices.length > 1 ? 'Record Takes' : 'Record', addTakes(session.state, clips), {
    clips: clips.map((takes) => takes[audibleIndex].id),
  });
  session.setCursor(slices[0].at);
}
