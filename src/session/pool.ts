import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';
import { onceFor } from '../core/once-for';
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
  /** Where the session's own media were last written to or read from, and which channels those were. */
  readonly savedPath?: string;
  readonly savedRef?: readonly SampleChannel[];
  /** Which version of that file the session knows. */
  readonly savedVersion?: number;
  /** Its render is still to come. */
  readonly pending?: boolean;
  /** It could not be rendered: its channels only stand in for what it should be. */
  readonly failed?: boolean;
  readonly derived?: DerivedStretch | DerivedRemix;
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

/** Whether the file behind a source lies among the session's own media. */
export function isOwnCopy({ path, savedPath }: PoolSource): boolean {
  return savedPath !== undefined && path === savedPath;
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

const sourceIdsOf = onceFor((clips: readonly Clip[]) => new Set(clips.flatMap(clipSourceIds)));

/** Every source that the state's clips need. */
export function usedSourceIds({ clips }: Pick<SessionState, 'clips'>): ReadonlySet<string> {
  return sourceIdsOf(clips);
}
