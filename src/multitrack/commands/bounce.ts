import type { AudioDocument } from '../../audio/audio-document';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { type Command, UserError, unlessCancelled } from '../../core/command';
import { createMarker, markersInRange } from '../../core/documents/markers';
import { changedMeanwhile } from '../../core/documents/timeline-document';
import { stripExtension } from '../../core/file-names';
import { runWithProgress } from '../../core/ui/progress';
import type { SessionDocument } from '../../session/document';
import { addClips, replaceClips } from '../../session/edits/clips';
import { addTrack, updateTrack } from '../../session/edits/tracks';
import { sessionBaseName } from '../../session/media-names';
import { clipEnd, clipStackOrder, clipsInRange, findTrack, trackClips } from '../../session/queries';
import { type Clip, createClip, type SessionState, type Track } from '../../session/records';
import { sourceFromDocument } from '../../session-work/media/mirrors';
import {
  clipsSpan,
  clipsWithoutMedia,
  createMixdownDocument,
  renderSession,
  type SessionRender,
} from '../../session-work/renders/mixdown';
import { acceptsSilence } from '../missing-sources';
import { clipsInTime } from './clips';
import { hasClips, hasTime, sessionCommand } from './session-command';

type Test = (session: SessionDocument) => unknown;
type Part = Pick<SessionRender, 'start' | 'end' | 'ringsOut' | 'clipIds' | 'trackId'>;
type PartOf = (session: SessionDocument) => Part;

const hasLength: Test = ({ length }) => length > 0;
const whole: PartOf = ({ length }) => ({ end: length, ringsOut: true });
const selectedTime: PartOf = ({ selection: { start, end } }) => ({ start, end });
const selectedClips: PartOf = ({ clipSelection }) => only(clipSelection);

/** Rendering a session or parts of it: into files, onto tracks of their own, or into one clip. */
export const bounceCommands: Command[] = [
  sessionCommand({
    id: 'mt.bounceTrack',
    label: 'Selected Track',
    enabled: ({ length, trackSelection }) => length > 0 && trackSelection && trackSelection.type !== 'master',
    run(session, app) {
      const { id: trackId, name } = session.trackSelection!;
      return bounce(app, session, `${name} Bounce`, { ...whole(session), trackId }, trackId);
    },
  }),
  sessionCommand({
    id: 'mt.bounceTime',
    label: 'Time Selection',
    enabled: hasTime,
    run: (session, app) =>
      bounce(app, session, 'Time Selection Bounce', selectedTime(session), session.selectedTrack),
  }),
  sessionCommand({
    id: 'mt.bounceClipsInTime',
    label: 'Selected Clips in Time Selection',
    enabled: clipsInTime,
    run(session, app) {
      const { start, end } = session.selection;
      const clips = clipsInRange({ clips: session.clipSelection }, start, end);
      const part = { ...only(clips), start, end, ringsOut: false };
      return bounce(app, session, 'Clip Bounce', part, clips.at(-1)!.trackId);
    },
  }),
  sessionCommand({
    id: 'mt.bounceClips',
    label: 'Selected Clips Only',
    enabled: hasClips,
    run: (session, app) =>
      bounce(app, session, 'Clip Bounce', selectedClips(session), session.clipSelection.at(-1)!.trackId),
  }),
  mixdownCommand('mt.mixdownAll', 'Entire Session', hasLength, whole),
  mixdownCommand('mt.mixdownTime', 'Time Selection', hasTime, selectedTime),
  mixdownCommand('mt.mixdownClips', 'Selected Clips Only', hasClips, selectedClips),
  exportCommand('export.mixdownSession', 'Entire Session...', hasLength, whole),
  exportCommand('export.mixdownTime', 'Time Selection...', hasTime, selectedTime),
  exportCommand('export.mixdownClips', 'Selected Clips...', hasClips, selectedClips),
  sessionCommand({
    id: 'clip.merge',
    label: 'Merge Clips',
    enabled: ({ clipSelection }) =>
      clipSelection.length > 1 && new Set(clipSelection.map(({ trackId }) => trackId)).size === 1,
    run: mergeClips,
  }),
];

/** These clips alone, from the first start until the last one has rung out. */
function only(clips: readonly Clip[]) {
  const [start, end] = clipsSpan(clips);
  return { start, end, ringsOut: true, clipIds: new Set(clips.map(({ id }) => id)) } satisfies Part;
}

/** Null when the user cancels. */
async function render(
  app: App,
  session: SessionDocument,
  label: string,
  part: SessionRender,
): Promise<SampleChannel[] | null> {
  if (!(await acceptsSilence(clipsWithoutMedia(app, session, part)))) return null;
  return unlessCancelled(
    runWithProgress(label, (signal, onProgress) =>
      renderSession(app, session, { ...part, label, signal, onProgress }),
    ),
  );
}

async function mixdown(app: App, session: SessionDocument, part: Part): Promise<AudioDocument | null> {
  const { state, name } = session;
  const channels = await render(app, session, 'Mixing down', part);
  if (!channels) return null;
  const { start = 0, end = 0 } = part;
  const inRange = markersInRange(state.markers, start, end);
  const takesMarkers = app.prefs.get('markersInMixdowns');
  const document = createMixdownDocument(
    app,
    session,
    state.master.channels === 1 ? channels.slice(0, 1) : channels,
    `${sessionBaseName(name)}_mixdown`,
    takesMarkers ? inRange.map(createMarker) : [],
  );
  if (inRange.length > 0 && !takesMarkers) {
    document.exportNote =
      "The session's markers are left out. A setting in Preferences > Markers & Metadata copies them into mixdowns.";
  }
  return document;
}

function mixdownCommand(id: string, label: string, enabled: Test, part: PartOf): Command {
  return sessionCommand({
    id,
    label,
    enabled,
    async run(session, app) {
      const document = await mixdown(app, session, part(session));
      if (!document) return;
      document.savedState = null;
      app.addDocument(document);
    },
  });
}

/** The file goes to where the user wants it, and is not opened. */
function exportCommand(id: string, label: string, enabled: Test, part: PartOf): Command {
  return sessionCommand({
    id,
    label,
    enabled: (session, { files }) => files && enabled(session),
    async run(session, app) {
      const document = await mixdown(app, session, part(session));
      if (document) await app.files!.saveDocument(document, { copy: true });
    },
  });
}

/** Opens what was rendered as a file beside the session, and gives the clip that plays it there. */
async function clipFromRender(
  app: App,
  session: SessionDocument,
  channels: readonly SampleChannel[],
  name: string,
  start = 0,
): Promise<Clip> {
  const document = createMixdownDocument(app, session, channels, name);
  app.addDocument(document, { activate: false });
  app.activate(session);
  const sourceId = await sourceFromDocument(session, document);
  const { length } = document;
  return createClip({ trackId: '', sourceId, name: stripExtension(document.name), start, length });
}

/** Puts a part of the session as one clip on a track of its own, below the one that it belongs to. */
async function bounce(
  app: App,
  session: SessionDocument,
  name: string,
  part: Part,
  belowId: string | null,
): Promise<void> {
  const channels = await render(app, session, 'Bouncing', { ...part, forTrack: true });
  if (!channels) return;
  const clip = await clipFromRender(app, session, channels, name, part.start);
  const { state } = session;
  const { track, state: extended } = addTrack(state, {
    name: clip.name,
    channels: channels.length === 6 ? 6 : 2,
    afterId: findTrack(state, belowId)?.type === 'audio' ? belowId : undefined,
  });
  const bounced = addClips(extended, [{ ...clip, trackId: track.id }]);
  session.apply('Bounce to New Track', bounced, { clips: [clip.id] });
  session.selectTrack(track.id);
}

/** What a track would do to its clips, which it goes on doing to the merged one. */
const plainTrack: Partial<Track> = {
  volume: 0,
  pan: 0,
  fx: [],
  invert: false,
  eq: { on: false, values: {} },
  mode: 'off',
  mute: false,
  solo: false,
  output: 'master',
};

/** Makes one clip of several, with their fades, envelopes and effects, and with silence between them. */
async function mergeClips(session: SessionDocument, app: App): Promise<void> {
  const merging = session.clipSelection;
  const offline = merging.find(({ sourceId }) => session.sourceLength(sourceId) === 0);
  if (offline) throw new UserError(`The media of "${offline.name}" is offline, so it cannot be merged.`);
  const { trackId } = merging[0];
  const { clipIds, ...span } = only(merging);
  // What lies over these clips goes on lying over the merged one, so it takes nothing out of it.
  const clips = session.state.clips.filter(({ id }) => clipIds!.has(id));
  const alone = { ...updateTrack(session.state, trackId, plainTrack), clips };
  const channels = await render(app, session, 'Merging clips', { ...span, state: alone, trackId });
  if (!channels) return;
  if (!merging.every((clip) => session.state.clips.includes(clip))) throw changedMeanwhile('Merge Clips');
  const rendered = await clipFromRender(app, session, channels, `${merging[0].name} Merged`, span.start);
  const merged = ringWithin(rendered, roomBehind(session.state, merging, span.end), session.sampleRate);
  const order = clipStackOrder(session.state);
  const top = merging.toSorted((a, b) => order.get(a.id)! - order.get(b.id)!).at(-1)!;
  const state = replaceClips(session.state, clipIds!, ({ id, z }) =>
    id === top.id ? { ...merged, trackId, z } : [],
  );
  session.apply('Merge Clips', state, { clips: [merged.id] });
}

/** Up to where nothing else lies on the track of clips that end at a frame. */
function roomBehind(state: SessionState, clips: readonly Clip[], end: number): number {
  const others = trackClips(state, clips[0].trackId).filter((clip) => !clips.includes(clip));
  const later = others.filter((clip) => clipEnd(clip) > end);
  return later.reduce((room, { start }) => Math.min(room, Math.max(start, end)), Number.POSITIVE_INFINITY);
}

/** What rings on in a clip makes way for what follows on its track. */
function ringWithin(clip: Clip, end: number, rate: number): Clip {
  if (clipEnd(clip) <= end) return clip;
  const fadeOut = { ...clip.fadeOut, length: Math.round(rate / 100) };
  return { ...clip, length: end - clip.start, fadeOut };
}
