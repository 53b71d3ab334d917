import type { AudioDocument } from '../audio/audio-document';
import type { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import { nullIfCancelled, UserError } from '../core/command';
import { createMarker, markersInRange } from '../core/documents/markers';
import { conflictError } from '../core/documents/timeline-document';
import { stripExtension } from '../core/file-names';
import { runWithProgress } from '../core/ui/progress';
import { type ResampleMargins, resampleMargins } from '../files/export/resample-span';
import type { SessionDocument } from '../session/document';
import { addClips, replaceClips } from '../session/edits/clips';
import { addTrack, updateTrack } from '../session/edits/tracks';
import { sessionBaseName } from '../session/media-names';
import { clipEnd, clipStackOrder, clipsSpan, findTrack, trackClips } from '../session/queries';
import { type Clip, createClip, type SessionState, type Track } from '../session/records';
import { sourceFromDocument } from '../session-work/media/linked-sources';
import {
  clipsToRender,
  createMixdownDocument,
  renderSession,
  type SessionRender,
} from '../session-work/renders/mixdown';
import { confirmOfflineClips } from './missing-sources';

/** The part of a session to render. Default: all, or the range of the selected clips. */
export type SessionPart = Pick<SessionRender, 'start' | 'end' | 'includesTail' | 'clipIds' | 'trackId'>;

interface Rendered {
  readonly channels: readonly SampleChannel[];
  readonly start: number;
  readonly end: number;
}

const noMargins: ResampleMargins = { before: 0, after: 0 };

/** Renders a part of the session with a progress dialog. Returns null if the user cancels. */
async function render(
  app: App,
  session: SessionDocument,
  label: string,
  part: SessionRender,
  { before, after }: ResampleMargins = noMargins,
): Promise<Rendered | null> {
  const { clips, audible, offline } = clipsToRender(app, session, part);
  if (clips.length > 0 && audible.length === 0) {
    throw new UserError(
      'There is nothing to hear: the clips or their tracks are muted, others are soloed, or other clips lie on top.',
    );
  }
  if (!(await confirmOfflineClips(offline))) return null;
  return nullIfCancelled(
    runWithProgress(label, async (signal, onProgress) => {
      // Pending edits of source files can change the length of clips.
      await session.whenSettled();
      const span = renderSpan(session, part);
      const extendedSpan = { start: span.start - before, end: span.end + after };
      const channels = await renderSession(app, session, {
        ...part,
        ...extendedSpan,
        label,
        signal,
        onProgress,
      });
      return { channels, ...span };
    }),
  );
}

function renderSpan({ state, length }: SessionDocument, { clipIds, start, end }: SessionPart) {
  const clips = clipIds && state.clips.filter(({ id }) => clipIds.has(id));
  const [first, last] = clips ? clipsSpan(clips) : [0, length];
  return { start: start ?? first, end: end ?? last };
}

/** Renders a part of the session to an audio document that is not opened yet. Returns null if the user cancels. */
export async function mixdown(
  app: App,
  session: SessionDocument,
  part: SessionPart,
  margins: ResampleMargins = noMargins,
): Promise<AudioDocument | null> {
  const { state, name } = session;
  const rendered = await render(app, session, 'Mixing down', part, margins);
  if (!rendered) return null;
  const { channels, start, end } = rendered;
  const inRange = markersInRange(state.markers, start, end).map((marker) => ({
    ...marker,
    start: marker.start + margins.before,
  }));
  const includesMarkers = app.prefs.get('markersInMixdowns');
  const document = createMixdownDocument(
    app,
    session,
    state.master.channels === 1 ? channels.slice(0, 1) : channels,
    `${sessionBaseName(name)}_mixdown`,
    includesMarkers ? inRange.map(createMarker) : [],
  );
  if (inRange.length > 0 && !includesMarkers) {
    document.exportNote =
      "The session's markers are left out. A setting in Preferences > Markers & Metadata copies them into mixdowns.";
  }
  return document;
}

/**
 * Exports a part of the session to a file without opening it. Its surroundings are rendered as margins for resampling,
 * so that files of consecutive parts join without a gap.
 */
export async function exportMixdown(app: App, session: SessionDocument, part: SessionPart): Promise<void> {
  const { start, end } = part;
  const isPart = start !== undefined && end !== undefined;
  const margins = isPart ? resampleMargins(start, session.sampleRate) : noMargins;
  const document = await mixdown(app, session, part, margins);
  const range = isPart ? { start: margins.before, end: margins.before + end - start } : undefined;
  if (document) await app.files!.saveDocument(document, { copy: true, range });
}

/** Adds rendered audio as an open document, and returns a clip that plays it. */
async function clipFromRender(
  app: App,
  session: SessionDocument,
  channels: readonly SampleChannel[],
  name: string,
  start: number,
): Promise<Clip> {
  const document = createMixdownDocument(app, session, channels, name);
  app.addDocument(document, { activate: false });
  app.activate(session);
  const sourceId = await sourceFromDocument(session, document);
  const { length } = document;
  return createClip({ trackId: '', sourceId, name: stripExtension(document.name), start, length });
}

/**
 * Renders a part of the session to one clip on a new track below `belowId`. With the original muted, the mix sounds the
 * same: a bounced track keeps its output, sends and 5.1 panner.
 */
export async function bounce(
  app: App,
  session: SessionDocument,
  name: string,
  part: SessionPart,
  belowId: string | null,
): Promise<void> {
  const { sends = [] } = findTrack(session.state, part.trackId) ?? {};
  // Pre-fader sends need the signal before the fader. The new track then takes over the fader, too.
  const preFader = sends.some(({ on, pre, target }) => on && pre && target);
  const rendered = await render(app, session, 'Bouncing', { ...part, preFader, forTrack: true });
  if (!rendered) return;
  const { channels, start } = rendered;
  const clip = await clipFromRender(app, session, channels, name, start);
  const { state } = session;
  const original = findTrack(state, part.trackId);
  const isSurround = state.master.channels === 6;
  const { track, state: extended } = addTrack(state, {
    name: clip.name,
    channels: isSurround ? (original?.channels ?? 6) : 2,
    afterId: findTrack(state, belowId)?.type === 'audio' ? belowId : undefined,
    template: original && unrenderedSettings(original, preFader, isSurround),
  });
  const bounced = addClips(extended, [{ ...clip, trackId: track.id }]);
  session.apply('Bounce to New Track', bounced, { clips: [clip.id], track: track.id });
}

/** The settings of a track that its render does not include. */
function unrenderedSettings(track: Track, preFader: boolean, isSurround: boolean): Partial<Track> {
  const { output, sends, surround, volume, pan, mode, automation } = track;
  if (preFader) return { output, sends, surround, volume, pan, mode, automation };
  if (isSurround) return { output, sends, surround, pan, mode, automation: { ...automation, volume: [] } };
  return { output, sends, surround };
}

/** Neutral track settings, since the merged clip stays on its track and is processed by the real ones. */
const neutralTrack: Partial<Track> = {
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

/** Merges several clips into one, including their fades, envelopes and effects, and the silence between them. */
export async function mergeClips(
  app: App,
  session: SessionDocument,
  originals: readonly Clip[],
): Promise<void> {
  const offline = originals.find(({ sourceId }) => session.sourceLength(sourceId) === 0);
  if (offline) throw new UserError(`The media of "${offline.name}" is offline, so it cannot be merged.`);
  const { trackId } = originals[0];
  const [start, end] = clipsSpan(originals);
  const ids = new Set(originals.map(({ id }) => id));
  // Clips that cover these ones are left out of the render. They cover the merged clip, too.
  const clips = session.state.clips.filter(({ id }) => ids.has(id));
  const isolatedState = { ...updateTrack(session.state, trackId, neutralTrack), clips };
  const rendered = await render(app, session, 'Merging clips', {
    start,
    end,
    includesTail: true,
    state: isolatedState,
    trackId,
  });
  if (!rendered) return;
  if (!originals.every((clip) => session.state.clips.includes(clip))) throw conflictError('Merge Clips');
  const name = `${originals[0].name} Merged`;
  const fullClip = await clipFromRender(app, session, rendered.channels, name, start);
  const merged = limitTail(fullClip, nextClipStart(session.state, originals, end), session.sampleRate);
  const order = clipStackOrder(session.state);
  const top = originals.toSorted((a, b) => order.get(a.id)! - order.get(b.id)!).at(-1)!;
  const state = replaceClips(session.state, ids, ({ id, z }) =>
    id === top.id ? { ...merged, trackId, z } : [],
  );
  session.apply('Merge Clips', state, { clips: [merged.id] });
}

/** Returns the frame at or after `end` at which the next clip on the track begins. Infinity: none. */
function nextClipStart(state: SessionState, clips: readonly Clip[], end: number): number {
  const others = trackClips(state, clips[0].trackId).filter((clip) => !clips.includes(clip));
  const later = others.filter((clip) => clipEnd(clip) > end);
  return later.reduce(
    (nearest, { start }) => Math.min(nearest, Math.max(start, end)),
    Number.POSITIVE_INFINITY,
  );
}

/** Fades out the tail of a clip before the next clip on its track. */
function limitTail(clip: Clip, end: number, rate: number): Clip {
  if (clipEnd(clip) <= end) return clip;
  const fadeOut = { ...clip.fadeOut, length: Math.round(rate / 100) };
  return { ...clip, length: end - clip.start, fadeOut };
}
