import type { AudioDocument } from '../audio/audio-document';
import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';
import { memoize } from '../core/memoize';
import type { SourceEntry } from './format';
import type { Clip, ClipStretch, SessionState } from './records';

/** Audio that clips play, at the sample rate of the session. It can be linked to an open file and follow its edits. */
export interface PoolSource {
  readonly id: string;
  readonly name: string;
  /** Empty while offline. */
  readonly channels: readonly SampleChannel[];
  /** The sample rate of the media. */
  readonly sampleRate: number;
  /** The id of the linked audio document. */
  readonly docId: string | null;
  /** The path of its stored file. */
  readonly path: string | null;
  /** Whether its media could not be found. Its clips are silent then. */
  readonly offline: boolean;
  /**
   * The entry in the session file for media that could not be found. It is saved again, since they may be available
   * later.
   */
  readonly missing?: SourceEntry;
  /** The state of the linked document that `channels` were made from. */
  readonly stateRef?: AudioState;
  /** The version that was last saved or loaded with the session. */
  readonly stored?: StoredMedia;
  /** Whether a new render is pending. */
  readonly pending?: boolean;
  /** Whether rendering has failed. `channels` hold a placeholder then. */
  readonly failed?: boolean;
  readonly derived?: DerivedStretch | DerivedRemix;
  /**
   * The channels as they were rendered, to detect later edits of them. Null: it was edited before the session was
   * opened.
   */
  readonly render?: readonly SampleChannel[] | null;
}

export interface StoredMedia {
  /** The path of its copy in the session's media folder. */
  readonly path?: string;
  /** The stored version of that file that the session knows. */
  readonly version?: number;
  /** The audio that was saved. Null: not saved yet. Absent: needs no saving, such as a render that can be repeated. */
  readonly channels?: readonly SampleChannel[] | null;
  /** The state of the linked document that `channels` were made from, if it is known. */
  readonly stateRef?: AudioState;
}

interface Derived {
  /** The id of the original source, and its channels at the time of rendering. */
  readonly from: string;
  readonly fromRef: readonly SampleChannel[];
}

export interface DerivedStretch
  extends Derived,
    Pick<ClipStretch, 'mode' | 'ratio' | 'semitones' | 'formants'> {
  readonly remix?: undefined;
}

export interface DerivedRemix extends Derived {
  readonly remix: true;
  readonly segments: readonly (readonly [from: number, to: number])[];
  readonly xfade: number;
}

/** The render queue for the derived sources of a session. */
export interface DerivedRenders {
  readonly busy: boolean;
  whenIdle(): Promise<void>;
}

export type Pool = ReadonlyMap<string, PoolSource>;

/** Differs from all stored versions, since the file at that path has other content. */
const unknownVersion = -1;

/**
 * The sources of a session by id, in the order in which they were added. None is removed while the session is open.
 * Each change of a source is a method that sets all fields that depend on it.
 */
export class MediaPool extends Map<string, PoolSource> {
  readonly #onUpdate: () => void;

  constructor(onUpdate: () => void) {
    super();
    this.#onUpdate = onUpdate;
  }

  /** Updates a source after an edit of its linked file, or its undo. */
  updateFromFile(
    id: string,
    { name, channels, stateRef }: Pick<PoolSource, 'name' | 'channels' | 'stateRef'>,
  ): void {
    this.#updateSource(id, { name, channels, stateRef });
  }

  /** Links a source whose media could not be found to an open file. */
  relink(id: string, file: Omit<PoolSource, 'id' | 'offline'>): void {
    // The unreadable file may be the only copy, so it must not be overwritten. The link counts as unsaved.
    this.#updateSource(id, { ...file, offline: false, stored: { channels: null } });
  }

  /** Links a source to an open file that has the same audio. */
  linkToFile(id: string, { id: docId, state: stateRef, sampleRate }: AudioDocument): void {
    this.#updateSource(id, { docId, stateRef, sampleRate });
  }

  /** Frees the state of a closed file. */
  forgetFileState(id: string): void {
    const { stored } = this.get(id)!;
    this.#updateSource(id, { stateRef: undefined, stored: stored && { ...stored, stateRef: undefined } });
  }

  /** Marks a render as pending. Until it is done, `placeholder` plays, by default the previous audio. */
  markRenderPending(id: string, derived: PoolSource['derived'], placeholder = this.get(id)?.channels): void {
    this.#updateSource(id, { channels: placeholder, derived, pending: true, offline: false });
  }

  setRender(id: string, channels: PoolSource['channels'], derived = this.get(id)?.derived): void {
    // The previous render may be open as a file, which does not get the new one.
    const file = { docId: null, stateRef: undefined };
    const state = { pending: false, failed: false, offline: false };
    this.#updateSource(id, { ...file, ...state, channels, derived, render: channels });
  }

  /** Cancels a pending render, since the previous one was edited. If that is undone, it is rendered again. */
  keepEditedRender(id: string): void {
    const { derived } = this.get(id)!;
    this.#updateSource(id, { pending: false, derived: derived && { ...derived, fromRef: [] } });
  }

  markRenderFailed(id: string): void {
    this.#updateSource(id, { pending: false, failed: true });
  }

  /** Frees the memory of a render that can be repeated. */
  evictRender(id: string): void {
    const stored = { ...this.get(id)?.stored, channels: undefined };
    this.#updateSource(id, { channels: [], render: undefined, pending: true, stored });
  }

  /** Sets the original of a stored render, which then counts as unedited if nothing else is known. */
  setDerivation(id: string, derived: PoolSource['derived']): void {
    const { channels, render = channels } = this.get(id)!;
    this.#updateSource(id, { derived, render });
  }

  /**
   * Marks the audio of a source as stored. `written` has details, such as the channels that were written if these have
   * changed since, and `path` is the file's current path.
   */
  markStored(id: string, written: StoredMedia = {}, path = this.get(id)?.path): void {
    const { stored, channels, stateRef } = this.get(id)!;
    const isCurrent = (written.channels ?? channels) === channels;
    const current = { channels, stateRef: isCurrent ? stateRef : undefined };
    this.#updateSource(id, { stored: { ...stored, ...current, ...written }, path });
  }

  /**
   * Unlinks a source from its open file, since it now plays a newer version of its media from another tab. The next
   * edit of that file would replace the newer audio.
   */
  unlinkFromFile(id: string, version: number): void {
    const { stored, channels, stateRef } = this.get(id)!;
    const path = stored?.path ?? null;
    this.#updateSource(id, { docId: null, path, stored: { ...stored, version, channels, stateRef } });
  }

  /** Marks the audio of a source as saved, but in a download and not in the media folder. */
  markDownloaded(id: string, channels: PoolSource['channels']): void {
    this.markStored(id, { channels, version: unknownVersion });
  }

  /** Forgets the stored version, since it belongs to another version of the session. */
  forgetStored(id: string): void {
    this.#updateSource(id, { stored: undefined });
  }

  /** Reverts a source to its stored audio, and to the markers and metadata that its file had then. */
  revertToStored(id: string): void {
    const { stored, channels } = this.get(id)!;
    this.#updateSource(id, { channels: stored?.channels ?? channels, stateRef: stored?.stateRef });
  }

  #updateSource(id: string, patch: Partial<PoolSource>): void {
    const source = this.get(id);
    if (!source) return;
    this.set(id, { ...source, ...patch });
    this.#onUpdate();
  }
}

/** Whether the channels of a source, or earlier ones, are those that were last saved. */
export function isStored({ stored, channels: current }: PoolSource, channels = current): boolean {
  return stored?.channels === channels;
}

/** Whether a render was edited. It can't be rendered again, so it stays as it is when its original changes. */
export function isEditedRender({ channels, render }: PoolSource): boolean {
  if (!render) return render === null;
  return channels.length !== render.length || channels.some((channel, c) => channel !== render[c]);
}

/** Whether the file of an edited render could not be found. Another render would replace the edits. */
export function isMissingEdit(source: PoolSource | undefined): boolean {
  return source?.offline === true && isEditedRender(source);
}

/** Whether the session needs saving because of the audio of a source. */
export function isUnsaved(source: PoolSource): boolean {
  return source.stored?.channels !== undefined && !isStored(source);
}

/** Whether the file of a source is in the session's media folder. */
export function isInMediaFolder({ path, stored }: PoolSource): boolean {
  return stored?.path !== undefined && path === stored.path;
}

/** In frames. 0: the source is missing or offline. */
export function sourceLength(pool: Pool, id: string): number {
  return pool.get(id)?.channels[0]?.length ?? 0;
}

/** The source of a clip before it was stretched or remixed. */
export function originalSourceId({ sourceId, stretch, remix }: Clip): string {
  return remix?.sourceId ?? stretch?.sourceId ?? sourceId;
}

/** The ids of the source that a clip plays and of its originals. */
export function clipSourceIds(clip: Clip): string[] {
  const { orig } = clip.soundAssistant?.duration ?? {};
  const played = orig ? [clip, orig] : [clip];
  const ids = played.flatMap(({ sourceId, stretch, remix }) => [
    sourceId,
    stretch?.sourceId,
    remix?.sourceId,
  ]);
  return ids.filter((id) => id !== undefined);
}

const sourceIdsOf = memoize((clips: readonly Clip[]) => new Set(clips.flatMap(clipSourceIds)));

/** The ids of all sources that clips need. */
export function usedSourceIds({ clips }: Pick<SessionState, 'clips'>): ReadonlySet<string> {
  return sourceIdsOf(clips);
}
