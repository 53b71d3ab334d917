import type { DocumentSource } from '../../core/documents/document';
import { isRecord } from '../../core/setting-validators';

export const backupMaxAgeMs = 30 * 24 * 60 * 60 * 1000;

/** A session backup: the text of its file, and references to its audio, which backups share. */
export interface BackupManifest {
  readonly version: 1;
  readonly key: string;
  /** Identifies the backups of one session in one tab. */
  readonly group: string;
  /** The id of the tab that wrote it. */
  readonly tab: string;
  readonly name: string;
  readonly source: Pick<DocumentSource, 'type' | 'path' | 'modified'>;
  /** In milliseconds since 1970. */
  readonly savedAt: number;
  /** Increases with each backup, even if the clock is set back. Absent: `savedAt`. */
  readonly order?: number;
  /** Whether the session had unsaved changes. */
  readonly dirty: boolean;
  /**
   * Whether the backup needs no offer after a restart: it was offered already, or the session was saved or closed
   * since.
   */
  readonly offered: boolean;
  /** Whether the session was saved or closed since. */
  readonly settled?: boolean;
  readonly text: string;
  readonly media: readonly BackupMedia[];
  /** The key of the backup that the session was restored from after a crash. This one replaces it. */
  readonly replaces?: string;
  /** Absent in backups of earlier versions. */
  readonly sources?: readonly BackupSource[];
}

export interface BackupMedia {
  /** The path in the text of the session. */
  readonly file: string;
  readonly key: string;
  readonly frames: number;
  readonly channels: number;
  /**
   * The latest time at which the source had this audio, in milliseconds since 1970. Autosaved copies from then on are
   * at least as new.
   */
  readonly heardAt?: number;
}

/** Other locations where the audio of a source may be newer than in the backup. */
export interface BackupSource {
  readonly id: string;
  /** The path of its stored file. */
  readonly path?: string | null;
  /** The known version of its file in the media folder. */
  readonly version?: number;
  /** Whether that file had its current audio. */
  readonly isStored: boolean;
  /** Whether the backup has its current audio. False: an earlier version, or none. */
  readonly isKept?: boolean;
  /** Whether the linked open file had unsaved changes. */
  readonly isChanged: boolean;
  /** The key of the autosaved copy of that file. */
  readonly copy?: string;
  /**
   * Whether that file has another sample rate than the session, which plays a converted copy. Absent in backups of
   * earlier versions.
   */
  readonly isConverted?: boolean;
  /** Copies that were written from this time on are at least as new as the backup. In milliseconds since 1970. */
  readonly copiedSince?: number;
  /** The keys of the autosaved takes, if they contain the whole current audio of the source. */
  readonly takes?: readonly string[];
  /** The key of the autosaved take that converted audio was made from. */
  readonly original?: string;
}

/** Keys are used as file names, so they consist of letters, digits and hyphens. */
export function sanitizeKey(...parts: readonly (string | number)[]): string {
  return parts.join('-').replace(/[^a-z0-9-]/gi, '');
}

/**
 * The key of an open file with the converted audio of a session. It differs from that of the original, so that sessions
 * at other sample rates don't play the converted audio, and save it over the original.
 */
export function convertedKey(copy: string, sampleRate: number): string {
  return `${copy}-${sampleRate}`;
}

export function isBackupManifest(stored: unknown): stored is BackupManifest {
  if (!isRecord(stored) || stored.version !== 1 || typeof stored.text !== 'string') return false;
  const { key, group, tab, name, media, sources = [] } = stored;
  if (!isKey(key) || !isKey(group) || typeof tab !== 'string' || typeof name !== 'string') return false;
  return (
    isRecord(stored.source) &&
    Array.isArray(media) &&
    media.every((item) => isRecord(item) && isKey(item.key)) &&
    Array.isArray(sources) &&
    sources.every((source) => isRecord(source) && [source.takes ?? []].flat().every(isKey))
  );
}

function isKey(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9-]+$/i.test(value);
}

/**
 * The backups beyond the newest `keep` of each session, and those that are too old. A backup that is still to be
 * offered never expires: the user may return after months, or the clock may have been wrong.
 */
export function expiredBackups(
  manifests: readonly BackupManifest[],
  keep: number,
  now: number,
  maxAge = backupMaxAgeMs,
): BackupManifest[] {
  const waiting = new Set(offerableBackups(manifests, new Set()));
  const isTooOld = (manifest: BackupManifest) => now - manifest.savedAt > maxAge && !waiting.has(manifest);
  return byGroup(manifests).flatMap((group) =>
    group.filter((manifest, index) => index >= Math.max(1, keep) || isTooOld(manifest)),
  );
}

/**
 * The backups to delete to free some bytes of storage: first those of sessions that were saved or closed since, then
 * earlier versions of the others. The rest may be the only copy of unsaved work, or share audio with it.
 */
export function leastNeededBackups(manifests: readonly BackupManifest[], bytes: number): BackupManifest[] {
  const all = byGroup(manifests);
  const settled = all.filter(([{ dirty, settled }]) => settled || !dirty);
  const olderThan = (groups: BackupManifest[][], kept: number) =>
    groups.flatMap((group) => group.slice(kept));
  const total = soundBytes(manifests);
  let remaining = manifests;
  // The newest one of a session may still be incomplete.
  for (const stage of [olderThan(settled, 1), olderThan(settled, 0), olderThan(all, 2), olderThan(all, 1)]) {
    const rest = remaining.filter((manifest) => !stage.includes(manifest));
    if (soundBytes(rest) < soundBytes(remaining)) remaining = rest;
    if (total - soundBytes(remaining) >= bytes) break;
  }
  return manifests.filter((manifest) => !remaining.includes(manifest));
}

/** The size of all audio files of these backups, in bytes. */
function soundBytes(manifests: readonly BackupManifest[]): number {
  const sizes = new Map(
    manifests.flatMap(({ media }) => media.map(({ key, frames, channels }) => [key, frames * channels * 4])),
  );
  return [...sizes.values()].reduce((sum, size) => sum + size, 0);
}

/** The newest backup of each session that was left unsaved by a closed tab. */
export function offerableBackups(
  manifests: readonly BackupManifest[],
  liveTabs: ReadonlySet<string>,
): BackupManifest[] {
  const replaced = new Set(manifests.map(({ replaces }) => replaces));
  return byGroup(manifests)
    .map(([newest]) => newest)
    .filter(({ key, dirty, offered, tab }) => dirty && !offered && !liveTabs.has(tab) && !replaced.has(key));
}

export function orderOf({ order, savedAt }: BackupManifest): number {
  return order ?? savedAt;
}

export function newestFirst(manifests: readonly BackupManifest[]): BackupManifest[] {
  return manifests.toSorted((a, b) => orderOf(b) - orderOf(a));
}

/** Groups backups by session, the newest first in all lists. */
export function byGroup(manifests: readonly BackupManifest[]): BackupManifest[][] {
  const groups = new Map<string, BackupManifest[]>();
  for (const manifest of newestFirst(manifests)) {
    const group = groups.get(manifest.group);
    if (group) group.push(manifest);
    else groups.set(manifest.group, [manifest]);
  }
  return [...groups.values()];
}
