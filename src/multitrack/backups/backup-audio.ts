import { backupQuota, isStorageFull, quotaExceededError } from '../../core/free-storage';
import { retryWithFreedQuota } from '../../files/quota-error';
import type { SessionDocument } from '../../session/document';
import type { SessionMedia } from '../../session/format';
import { isStored, type PoolSource } from '../../session/pool';
import { type BackupMedia, sanitizeKey } from './manifest';
import type { SessionBackup } from './session-backup';
import type { BackupStore } from './store';

/** The interval at which a long backup updates its manifest. */
const manifestIntervalMs = 2000;

/** The audio files of session backups. Unchanged audio is written once and shared by all backups. */
export class BackupAudio {
  /** The keys that the current backup needs. */
  keysInUse = new Set<string>();
  readonly #store: BackupStore;
  readonly #tab: string;
  readonly #backups: Pick<SessionBackup, 'freeQuota'>;
  readonly #keys = new WeakMap<PoolSource['channels'], string>();
  /** The latest audio file of each source, by source id. */
  readonly #written = new WeakMap<SessionDocument, Map<string, BackupMedia>>();
  #count = 0;

  constructor(store: BackupStore, tab: string, backups: Pick<SessionBackup, 'freeQuota'>) {
    this.#store = store;
    this.#tab = tab;
    this.#backups = backups;
  }

  /** The key of the audio file for these channels, even if it is not written yet. */
  keyOf(channels: PoolSource['channels']): string | undefined {
    return this.#keys.get(channels);
  }

  /** Marks channels as written, since they were restored from a backup. */
  adoptKey(channels: PoolSource['channels'], key: string): void {
    this.#keys.set(channels, key);
  }

  /**
   * Registers the earlier backup of a source after its session was restored. Copies that are made from now on are
   * newer.
   */
  adoptMedia(session: SessionDocument, sourceId: string, media: BackupMedia): void {
    this.#writtenOf(session).set(sourceId, { ...media, heardAt: 0 });
  }

  /**
   * Writes the audio of a session that is not backed up yet. Every few seconds, `writeManifest` stores the current
   * state: new files as far as they are written, and earlier versions of all others.
   */
  async write(
    session: SessionDocument,
    sessionMedia: readonly SessionMedia[],
    heardAt: number,
    writeManifest: (media: readonly BackupMedia[]) => Promise<unknown>,
  ): Promise<BackupMedia[]> {
    const written = this.#writtenOf(session);
    const list = () =>
      sessionMedia.flatMap(({ id, file }) => {
        const media = written.get(id);
        return media ? [{ ...media, file }] : [];
      });
    this.keysInUse = new Set(list().map(({ key }) => key));
    const pending = new Map<SessionMedia, BackupMedia>();
    for (const item of sessionMedia) {
      const media = { ...this.#describe(session, item), heardAt };
      this.keysInUse.add(media.key);
      if (await this.#store.hasMedia(media)) written.set(item.id, media);
      else pending.set(item, media);
    }
    // Audio that is not saved with the session comes first, since the page may be closed before all is written.
    const isSaved = ([{ id, channels }]: readonly [SessionMedia, BackupMedia]) =>
      isStored(session.pool.get(id)!, channels);
    let lastManifestAt = Number.NEGATIVE_INFINITY;
    for (const [item, media] of [...pending].sort((a, b) => Number(isSaved(a)) - Number(isSaved(b)))) {
      if (performance.now() - lastManifestAt > manifestIntervalMs) {
        await writeManifest(list());
        lastManifestAt = performance.now();
      }
      await this.#writeOne(item, media);
      written.set(item.id, media);
    }
    return list();
  }

  #writtenOf(session: SessionDocument): Map<string, BackupMedia> {
    const written = this.#written.get(session) ?? new Map();
    this.#written.set(session, written);
    return written;
  }

  #describe(session: SessionDocument, { id, file, channels }: SessionMedia): BackupMedia {
    const key =
      this.#keys.get(channels) ?? sanitizeKey(this.#tab, session.id, id, (++this.#count).toString(36));
    this.#keys.set(channels, key);
    return { file, key, frames: channels[0].length, channels: channels.length };
  }

  async #writeOne({ channels, sampleRate }: SessionMedia, media: BackupMedia): Promise<void> {
    // Saved files share the storage, so backups must leave some of it.
    if (isStorageFull()) throw quotaExceededError();
    const bytes = media.frames * media.channels * 4;
    await retryWithFreedQuota({ sessionBackup: this.#backups }, async () => {
      if (bytes > (await backupQuota())) throw quotaExceededError();
      await this.#store.writeMedia(media.key, { channels, sampleRate });
    });
  }
}
