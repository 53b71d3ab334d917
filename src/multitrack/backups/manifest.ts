import type { DocumentSource } from '../../core/documents/document';
import { isRecord } from '../../core/setting-validators';

export const backupMaxAgeMs = 30 * 24 * 60 * 60 * 1000;

/** One backup of a session: its file's text, and where its sounds are among those of all backups. */
export interface BackupManifest {
  readonly version: 1;
  readonly key: string;
  /** All backups of one session in one tab. */
  readonly group: string;
  /** The tab that wrote it. */
  readonly tab: string;
  readonly name: string;
  readonly source: Pick<DocumentSource, 'type' | 'path' | 'modified'>;
  /** In milliseconds since 1970. */
  readonly savedAt: number;
  /** Grows from backup to backup, also when the clock was set back. Absent: the time itself. */
  readonly order?: number;
  /** The session had unsaved changes. */
  readonly dirty: boolean;
  /** Nobody need be asked about it: the user has been, or has saved or closed the session since. */
  readonly offered: boolean;
  /** The user has saved or closed the session since. */
  readonly settled?: boolean;
  readonly text: string;
  readonly media: readonly BackupMedia[];
  /** The backup that the session came back from after a crash. This one stands in for it. */
  readonly replaces?: string;
  /** Absent in those of earlier versions. */
  readonly sources?: readonly BackupSource[];
}

export interface BackupMedia {
  /** As the session's text names it. */
  readonly file: string;
  readonly key: string;
  readonly frames: number;
  readonly channels: number;
  /**
   * When the source was last known to have this sound, in milliseconds since 1970. Autosaved copies from then on are
   * at least as new.
   */
  readonly heardAt?: number;
}

/** Where else the sound of a source may be after a crash, and newer than in the backup. */
export interface BackupSource {
  readonly id: string;
  /** The stored file that it came from. */
  readonly path?: string | null;
  /** The known version of the session's own media file for it. */
  readonly version?: number;
  /** Whether that media file had its current sound. */
  readonly isStored: boolean;
  /** Whether the backup has its current sound. False: an earlier one, or none. */
  readonly isKept?: boolean;
  /** The open file behind it had unsaved changes. */
  readonly isChanged: boolean;
  /** The autosaved copy of that file. */
  readonly copy?: string;
  /** Copies written from then on are at least as new as the backup. In milliseconds since 1970. */
  readonly copiedSince?: number;
  /** Autosaved takes that hold all of its sound. */
  readonly takes?: readonly string[];
}

/** Keys become names of files, so they are nothing but letters, digits and hyphens. */
export function cleanKey(...parts: readonly (string | number)[]): string {
  return parts.join('-').replace(/[^a-z0-9-]/gi, '');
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
 * The backups beyond the newest `keep` of each session, and those that are too old. One that is still to be offered
 * never expires: the user may come back after months, or the clock may have been wrong.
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
 * The backups to delete if the storage lacks so many bytes. Those of sessions that were saved or closed since come first, then
 * earlier versions of the others. The rest may be the only copy of unsaved work, or shares its sounds with that.
 */
export function leastNeededBackups(manifests: readonly BackupManifest[], bytes: number): BackupManifest[] {
  const all = byGroup(manifests);
  const settled = all.filter(([{ dirty, settled }]) => settled || !dirty);
  const beyond = (groups: BackupManifest[][], kept: number) => groups.flatMap((group) => group.slice(kept));
  const total = soundBytes(manifests);
  let left = manifests;
  // The newest one of a session may still be incomplete.
  for (const stage of [beyond(settled, 1), beyond(settled, 0), beyond(all, 2), beyond(all, 1)]) {
    const rest = left.filter((manifest) => !stage.includes(manifest));
    if (soundBytes(rest) < soundBytes(left)) left = rest;
    if (total - soundBytes(left) >= bytes) break;
  }
  return manifests.filter((manifest) => !left.includes(manifest));
}

/** The size of all sounds in these backups. */
function soundBytes(manifests: readonly BackupManifest[]): number {
  const sizes = new Map(
    manifests.flatMap(({ media }) => media.map(({ key, frames, channels }) => [key, frames * channels * 4])),
  );
  return [...sizes.values()].reduce((sum, size) => sum + size, 0);
}

/** The newest backup of each session that was left with unsaved changes by a tab that is gone. */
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

/** The backups of each session, the newest first everywhere. */
export function byGroup(manifests: readonly BackupManifest[]): BackupManifest[][] {
  const groups = new Map<string, BackupManifest[]>();
  for (const manifest of newestFirst(manifests)) {
    const group = groups.get(manifest.group);
    if (group) group.push(manifest);
    else groups.set(manifest.group, [manifest]);
  }
  return [...groups.values()];
}
