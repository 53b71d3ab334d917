import type { AudioDocument } from '../audio/audio-document';
import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';
import { memoize } from '../core/memoize';
import type { SourceEntry } from './format';
import type { Clip, ClipStretch, SessionState } from './records';

/** The audio behind clips, at the session's rate. An open audio file that it mirrors keeps it in step. */
export interface PoolSource {
  readonly id: string;
  readonly name: string;
  /** None while it is offline. */
  readonly channels: readonly SampleChannel[];
  /** The media's own. */
  readonly sampleRate: number;
  /** The open audio document that it mirrors. */
  readonly docId: string | null;
  /** Of the stored file that it came from. */
  readonly path: string | null;
  /** Its media could not be found: its clips are silent. */
  readonly offline: boolean;
  /** What the session's file says of media that could not be found. They may be there the next time. */
  readonly missing?: SourceEntry;
  /** The state of the mirrored document that `channels` were made from. */
  readonly stateRef?: AudioState;
  /** What was last saved of it with the session, or read with that. */
  readonly stored?: StoredMedia;
  /** Its render is still to come. */
  readonly pending?: boolean;
  /** It could not be rendered: its channels only stand in for what it should be. */
  readonly failed?: boolean;
  readonly derived?: DerivedStretch | DerivedRemix;
  /** The channels as they were rendered, to detect edits by hand. Null: it was edited before the session was opened. */
  readonly render?: readonly SampleChannel[] | null;
}

export interface StoredMedia {
  /** Its file among the session's own media. */
  readonly path?: string;
  /** Which version of that file the session knows. */
  readonly version?: number;
  /** The sound that was saved. Null: it is still to be. Absent: it need not be, such as a render that can be made anew. */
  readonly channels?: readonly SampleChannel[] | null;
}

interface Derived {
  /** The id of the source that it was made from, and the channels that this had then. */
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

/** What renders the derived sources of a session. */
export interface DerivedRenders {
  readonly busy: boolean;
  whenIdle(): Promise<void>;
}

export type Pool = ReadonlyMap<string, PoolSource>;

/** Matches no stored version: the file in that place holds something else. */
const unknownVersion = -1;

/**
 * The sources of a session by their ids, in the order in which they came. Nothing leaves it while the session is open.
 * Each thing that can become of a source has a name here, and says all that it changes.
 */
export class MediaPool extends Map<string, PoolSource> {
  readonly #onUpdate: () => void;

  constructor(onUpdate: () => void) {
    super();
    this.#onUpdate = onUpdate;
  }

  /** The file that a source plays has another state, or goes back to one. */
  updateFromFile(
    id: string,
    { name, channels, stateRef }: Pick<PoolSource, 'name' | 'channels' | 'stateRef'>,
  ): void {
    this.#updateSource(id, { name, channels, stateRef });
  }

  /** An open file takes the place of media that could not be found. */
  relink(id: string, file: Omit<PoolSource, 'id' | 'offline'>): void {
    // The file that could not be read may be the only copy, and must not be replaced. The link is still to be saved.
    this.#updateSource(id, { ...file, offline: false, stored: { channels: null } });
  }

  /** What a source plays is now open as a file. */
  linkToFile(id: string, { id: docId, state: stateRef, sampleRate }: AudioDocument): void {
    this.#updateSource(id, { docId, stateRef, sampleRate });
  }

  /** A render is due. Until it is there, `standIn` is heard, or else what was there before. */
  markRenderPending(id: string, derived: PoolSource['derived'], placeholder = this.get(id)?.channels): void {
    this.#updateSource(id, { channels: placeholder, derived, pending: true, offline: false });
  }

  setRender(id: string, channels: PoolSource['channels'], derived = this.get(id)?.derived): void {
    // A stored render may be open as a file of its own, which does not have the new one.
    const file = { docId: null, stateRef: undefined };
    const state = { pending: false, failed: false, offline: false };
    this.#updateSource(id, { ...file, ...state, channels, derived, render: channels });
  }

  /** A render was edited by hand before its next one has arrived. If that is undone, it is due again. */
  keepEditedRender(id: string): void {
    const { derived } = this.get(id)!;
    this.#updateSource(id, { pending: false, derived: derived && { ...derived, fromRef: [] } });
  }

  markRenderFailed(id: string): void {
    this.#updateSource(id, { pending: false, failed: true });
  }

  /** Frees the memory of a render that can be made anew. */
  evictRender(id: string): void {
    const stored = { ...this.get(id)?.stored, channels: undefined };
    this.#updateSource(id, { channels: [], render: undefined, pending: true, stored });
  }

  /** A render that was stored counts as made from what came with it. */
  setDerivation(id: string, derived: PoolSource['derived']): void {
    const { channels, render = channels } = this.get(id)!;
    this.#updateSource(id, { derived, render });
  }

  /**
   * What a source plays is stored. `written` says what is known of that, such as the sound that it had at that time, and
   * `path` where its file is by now.
   */
  markStored(id: string, written: StoredMedia = {}, path = this.get(id)?.path): void {
    const { stored, channels } = this.get(id)!;
    this.#updateSource(id, { stored: { ...stored, channels, ...written }, path });
  }

  /**
   * Another tab has stored something newer in the place of a source's own media, and the source plays that. It no
   * longer follows the open file that it came from: the next edit there would replace the newer sound.
   */
  unlinkFromFile(id: string, version: number): void {
    const { stored, channels, render } = this.get(id)!;
    const path = stored?.path ?? null;
    const own = { docId: null, path, render: render && channels };
    this.#updateSource(id, { ...own, stored: { ...stored, version, channels } });
  }

  /** The sound of a source was saved in a download, and not among the session's own media. */
  markDownloaded(id: string, channels: PoolSource['channels']): void {
    this.markStored(id, { channels, version: unknownVersion });
  }

  /** What was stored belongs to another version of the session. */
  forgetStored(id: string): void {
    this.#updateSource(id, { stored: undefined });
  }

  /** A source is again as it was last stored. */
  revertToStored(id: string): void {
    const { stored, channels } = this.get(id)!;
    this.#updateSource(id, { channels: stored?.channels ?? channels });
  }

  #updateSource(id: string, patch: Partial<PoolSource>): void {
    const source = this.get(id);
    if (!source) return;
    this.set(id, { ...source, ...patch });
    this.#onUpdate();
  }
}

/** Whether the sound that a source has, or another one of it, is the one that was last saved. */
export function isStored({ stored, channels: current }: PoolSource, channels = current): boolean {
  return stored?.channels === channels;
}

/** Whether a render was edited by hand. It can't be rendered again, so it stays when its original changes. */
export function isEditedRender({ channels, render }: PoolSource): boolean {
  if (!render) return render === null;
  return channels.length !== render.length || channels.some((channel, c) => channel !== render[c]);
}

/** Whether a session has changed by what a source plays. */
export function isUnsaved(source: PoolSource): boolean {
  return source.stored?.channels !== undefined && !isStored(source);
}

/** Whether the file behind a source lies among the session's own media. */
export function isOwnCopy({ path, stored }: PoolSource): boolean {
  return stored?.path !== undefined && path === stored.path;
}

/** In frames; 0 for a source that is missing or offline. */
export function sourceLength(pool: Pool, id: string): number {
  return pool.get(id)?.channels[0]?.length ?? 0;
}

/** The source that a clip was made from, before it was stretched or remixed. */
export function originalSourceId({ sourceId, stretch, remix }: Clip): string {
  return remix?.sourceId ?? stretch?.sourceId ?? sourceId;
}

/** Every source that a clip needs: what it plays, and what that was made from. */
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

/** Every source that the state's clips need. */
export function usedSourceIds({ clips }: Pick<SessionState, 'clips'>): ReadonlySet<string> {
  return sourceIdsOf(clips);
}
