import { AudioDocument } from '../../audio/audio-document';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { createMarker, markersInRange } from '../../core/documents/markers';
import { stripExtension } from '../../core/file-names';
import type { FrameRange } from '../../core/frame-range';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import { topLevel } from '../../session/edits/clips';
import { findTrack } from '../../session/queries';
import { type Clip, createClip, type Track } from '../../session/records';
import { sourceFromDocument } from '../../session-work/media/linked-sources';
import { addTakes, splitTakes, type TakeSlice, takeToHear } from './takes';

/** Less than this is a slip of the finger. */
const minFrames = 16;

/** Where a recording belongs. */
export interface RecordingPlace {
  readonly session: SessionDocument;
  /** The tracks that were armed when it began. */
  readonly armed: readonly Track[];
  /** Where playback starts. */
  readonly from: number;
  readonly punch: FrameRange | null;
  readonly loop: boolean;
}

/** Puts what was recorded from `from` on onto its tracks: each take is a clip, and a file of its own. */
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
  const soundsOf = (track: Track) => (track.channels === 1 ? mono : stereo);
  const open = (track: Track) => openFiles(app, session, track, slices, soundsOf(track));
  const files = tracks.map(open);
  // What no track that is left holds of the take is still there as files.
  const held = new Set(tracks.map(soundsOf));
  const deleted = held.has(stereo) ? [] : armed.filter((track) => !held.has(soundsOf(track)));
  const others = deleted.flatMap(open);
  if (tracks.length > 0 && app.documents.includes(session)) {
    await addClips(app, session, tracks, files, slices);
  }
  const places = others.map(({ name }) => `"${name}"`);
  if (places.length > 0)
    app.notify(`The track is gone. The take is in ${places.join(', ')}.`, { warning: true });
  const count = slices.length > 1 ? slices.length : tracks.length + deleted.length;
  announce(count === 1 ? 'Recorded 1 take' : `Recorded ${count} takes`);
  // What came in before the first of them, and after the last one, is no part of them.
  const frames = slices.reduce((sum, { length: recordedFrames }) => sum + recordedFrames, 0);
  return { document: files.flat()[0] ?? others[0], frames, sampleRate: session.sampleRate };
}

/** The channels of each take. Tracks share them, so that a backup or an archive holds them once. */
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
  sounds: readonly (readonly SampleChannel[])[],
): AudioDocument[] {
  return slices.map(({ length, at }, index) => {
    const number = slices.length > 1 ? ` ${index + 1}` : '';
    const markers = app.prefs.get('markersInMixdowns')
      ? markersInRange(session.state.markers, at, at + length).map(createMarker)
      : [];
    const file = new AudioDocument({
      name: app.uniqueName(`${track.name}_Take${number}`, '.wav'),
      sampleRate: session.sampleRate,
      channels: sounds[index],
      markers,
      info: { bitDepth: 32, format: 'wav' },
    });
    file.savedState = null;
    return app.addDocument(file, { activate: false });
  });
}

/** One clip a take. The one that is heard lies on top. */
async function addClips(
  app: App,
  session: SessionDocument,
  tracks: readonly Track[],
  files: readonly (readonly AudioDocument[])[],
  slices: readonly TakeSlice[],
): Promise<void> {
  const sources = await Promise.all(files.flat().map((file) => sourceFromDocument(session, file)));
  const z = topLevel(session.state);
  const heard = takeToHear(slices);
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
        z: index === heard ? z + slices.length : z + index,
      });
    }),
  );
  app.activate(session);
  session.apply(slices.length > 1 ? 'Record Takes' : 'Record', addTakes(session.state, clips), {
    clips: clips.map((takes) => takes[heard].id),
  });
  session.setCursor(slices[0].at);
}
