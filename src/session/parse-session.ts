import { UserError } from '../core/command';
import { newId } from '../core/documents/new-id';
import { isRecord } from '../core/setting-validators';
import { normalizeVisibilityPresets } from './edits/visibility';
import { type SourceEntry, sessionFormatId, sessionFormatVersion } from './format';
import { mediaFile } from './read-fields';
import { readClip, readMarker, readTrack, readVideoClip, readVideoEntry } from './read-records';
import { type Clip, createTrack, type SessionState, type VideoClip } from './records';
import { createVideoClip, type VideoEntry } from './video';

export interface ParsedSession {
  readonly name: string;
  readonly state: SessionState;
  readonly sources: readonly SourceEntry[];
  readonly video: VideoEntry | null;
  readonly view: { readonly start: number; readonly end: number } | null;
}

/** Parses a session file. Invalid parts are ignored. Throws if it is not a session at all. */
export function parseSession(text: string): ParsedSession {
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    throw new UserError('This session file is damaged or is not a Quavelle session.');
  }
  if (!isRecord(stored) || stored.format !== sessionFormatId || !isRecord(stored.session)) {
    throw new UserError('This file is not a Quavelle session.');
  }
  if (Number(stored.version) > sessionFormatVersion) {
    throw new UserError('This session was saved by a newer version of Quavelle.');
  }
  const sources = Array.isArray(stored.sources) ? stored.sources.flatMap((one) => readSource(one) ?? []) : [];
  const { state, video } = readState(
    stored.session,
    new Set(sources.map(({ id }) => id)),
    readVideoEntry(stored.video),
  );
  const { view } = stored;
  return {
    name: typeof stored.name === 'string' ? stored.name : '',
    state,
    sources,
    video,
    view:
      isRecord(view) && isNumber(view.start) && isNumber(view.end)
        ? { start: view.start, end: view.end }
        : null,
  };
}

function readState(
  stored: Record<string, unknown>,
  sourceIds: ReadonlySet<string>,
  entry: VideoEntry | null,
): { state: SessionState; video: VideoEntry | null } {
  const tracks = withoutDuplicates(asArray(stored.tracks).flatMap((track) => readTrack(track) ?? []))
    .filter(({ type }) => type !== 'master')
    .map((track, _, all) => {
      const outputExists = all.some(({ id }) => id === track.output);
      return outputExists ? track : { ...track, output: 'master' };
    });
  const trackIds = new Set(tracks.filter(({ type }) => type === 'audio').map(({ id }) => id));
  const clips = withUniqueIds(
    'c',
    asArray(stored.clips).flatMap((clip) => readClip(clip) ?? []),
  ).filter(
    ({ trackId, sourceId, remix }) =>
      trackIds.has(trackId) && (sourceIds.has(sourceId) || (remix && sourceIds.has(remix.sourceId))),
  );
  const video = videoClipFromFile(stored.video, entry);
  const state: SessionState = {
    sampleRate: Math.round(numberOr(stored.sampleRate, 48_000, 8000, 768_000)),
    bitDepth: Math.round(numberOr(stored.bitDepth, 32, 8, 64)),
    tempo: numberOr(stored.tempo, 120, 20, 400),
    beatsPerBar: Math.round(numberOr(stored.beatsPerBar, 4, 1, 16)),
    metronome: Boolean(stored.metronome),
    ...(typeof stored.metronomeSound === 'string' && { metronomeSound: stored.metronomeSound }),
    autoCrossfade: stored.autoCrossfade !== false,
    tracks,
    master: createTrack({ ...readTrack(stored.master), type: 'master' }),
    clips: clips.map((clip) => withKnownSources(clip, sourceIds)),
    markers: withUniqueIds(
      'm',
      asArray(stored.markers).flatMap((marker) => readMarker(marker) ?? []),
    ),
    ...(isRecord(stored.visibilityPresets) && {
      visibilityPresets: normalizeVisibilityPresets(
        stored.visibilityPresets,
        new Set(tracks.map(({ id }) => id)),
      ),
    }),
    ...(video && { video }),
  };
  return { state, video: video && entry };
}

/** Reads the stored clip. Null: its video has no entry in the file. */
export function videoClipFromFile(stored: unknown, entry: unknown): VideoClip | null {
  const clip = readVideoClip(stored);
  return clip && isRecord(entry) && entry.id === clip.sourceId ? createVideoClip(clip) : null;
}

/** Removes the stretch or remix of a clip if its original source is missing. */
function withKnownSources(clip: Clip, known: ReadonlySet<string>): Clip {
  const { stretch, remix } = clip;
  return {
    ...clip,
    stretch: stretch && known.has(stretch.sourceId) ? stretch : null,
    remix: remix && known.has(remix.sourceId) ? remix : null,
  };
}

function readSource(stored: unknown): SourceEntry | null {
  if (!isRecord(stored)) return null;
  const { id, name } = stored;
  const file = mediaFile(stored.file);
  if (typeof id !== 'string' || file === undefined) return null;
  return {
    id,
    name: typeof name === 'string' && name ? name : 'Audio',
    file,
    sampleRate: numberOr(stored.sampleRate, 48_000, 1, 1e6),
    channels: numberOr(stored.channels, 0, 0, 64),
    frames: numberOr(stored.frames, 0, 0, 2 ** 40),
    ...(stored.edited === true && { edited: true }),
  };
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function asArray(stored: unknown): unknown[] {
  return Array.isArray(stored) ? stored : [];
}

/** Gives duplicates of an id a new one, since an edit would change all of them. Used where no item may be lost. */
function withUniqueIds<Item extends { readonly id: string }>(prefix: string, items: readonly Item[]): Item[] {
  const ids = new Set<string>();
  return items.map((item) => {
    const unique = ids.has(item.id) ? { ...item, id: newId(prefix) } : item;
    ids.add(unique.id);
    return unique;
  });
}

/** Removes items with an id that was there before, since an edit would change all of them. */
function withoutDuplicates<Item extends { readonly id: string }>(items: readonly Item[]): Item[] {
  const ids = new Set<string>();
  return items.filter(({ id }) => !ids.has(id) && ids.add(id));
}

function numberOr(stored: unknown, fallback: number, min: number, max: number): number {
  const value = Number(stored);
  return Number.isFinite(value) && value !== 0 ? Math.min(max, Math.max(min, value)) : fallback;
}
