import { backupQuota, quotaExceededError, wasRecentlyFull } from '../../core/free-storage';
import { retryWithFreedQuota } from '../../files/quota-error';
import type { SessionDocument } from '../../session/document';
import type { SessionMedia } from '../../session/format';
import { isStored, type PoolSource } from '../../session/pool';
import { type BackupMedia, cleanKey } from './manifest';
import type { SessionBackup } from './session-backup';
import type { BackupStore } from './store';

/** How often a long backup notes what it has so far. */
const noteMs = 2000;

/** The sounds of sessions as backups have them. What has not changed is written once for all backups. */
export class BackupSounds {
  /** The keys that the current backup needs. */
  inUse = new Set<string>();
  readonly #store: BackupStore;
  readonly #tab: string;
  readonly #backups: Pick<SessionBackup, 'freeQuota'>;
  readonly #keys = new WeakMap<PoolSource['channels'], string>();
  /** Where the sound of each source was written last. */
  readonly #written = new WeakMap<SessionDocument, Map<string, BackupMedia>>();
  #count = 0;

  constructor(store: BackupStore, tab: string, backups: Pick<SessionBackup, 'freeQuota'>) {
    this.#store = store;
    this.#tab = tab;
    this.#backups = backups;
  }

  /** The key under which a sound is written, or is to be. */
  keyOf(channels: PoolSource['channels']): string | undefined {
    return this.#keys.get(channels);
  }

  /** Notes that a sound is there already, since it came back from a backup. */
  takeOver(channels: PoolSource['channels'], key: string): void {
    this.#keys.set(channels, key);
  }

  /** Notes where the sound of a source was written before its session came back. All copies made here are newer. */
  follow(session: SessionDocument, sourceId: string, media: BackupMedia): void {
    this.#writtenOf(session).set(sourceId, { ...media, heardAt: 0 });
  }

  /**
   * Writes the sounds of a session that no backup has yet. Every few seconds, `note` stores what there is so far: the
   * sounds that were written, and earlier ones of the rest.
   */
  async write(
    session: SessionDocument,
    sounds: readonly SessionMedia[],
    heardAt: number,
    note: (media: readonly BackupMedia[]) => Promise<unknown>,
  ): Promise<BackupMedia[]> {
    const written = this.#writtenOf(session);
    const list = () =>
      sounds.flatMap(({ id, file }) => {
        const media = written.get(id);
        return media ? [{ ...media, file }] : [];
      });
    this.inUse = new Set(list().map(({ key }) => key));
    const due = new Map<SessionMedia, BackupMedia>();
    for (const sound of sounds) {
      const media = { ...this.#describe(session, sound), heardAt };
      this.inUse.add(media.key);
      if (await this.#store.hasMedia(media)) written.set(sound.id, media);
      else due.set(sound, media);
    }
    // The page may end before all is written, and what the session has saved is not lost with it.
    const isSaved = ([{ id, channels }]: readonly [SessionMedia, BackupMedia]) =>
      isStored(session.pool.get(id)!, channels);
    let noted = Number.NEGATIVE_INFINITY;
    for (const [sound, media] of [...due].sort((a, b) => Number(isSaved(a)) - Number(isSaved(b)))) {
      if (performance.now() - noted > noteMs) {
        await note(list());
        noted = performance.now();
      }
      await this.#writeOne(sound, media);
      written.set(sound.id, media);
    }
    return list();
  }

  #writtenOf(session: SessionDocument): Map<string, BackupMedia> {
    const written = this.#written.get(session) ?? new Map();
    this.#written.set(session, written);
    return written;
  }

  #describe(session: SessionDocument, { id, file, channels }: SessionMedia): BackupMedia {
    const key = this.#keys.get(channels) ?? cleanKey(this.#tab, session.id, id, (++this.#count).toString(36));
    this.#keys.set(channels, key);
    return { file, key, frames: channels[0].length, channels: channels.length };
  }

  async #writeOne({ channels, sampleRate }: SessionMedia, media: BackupMedia): Promise<void> {
    // The storage is that of saved files, too: backups never take the last of it.
    if (wasRecentlyFull()) throw quotaExceededError();
    const bytes = media.frames * media.channels * 4;
    await retryWithFreedQuota({ sessionBackup: this.#backups }, async () => {
      if (bytes > (await backupQuota())) throw quotaExceededError();
      await this.#store.writeMedia(media.key, { channels, sampleRate });
    });
  }
}
