import type { App } from '../../core/app';
import { liveTabs } from '../../core/live-tabs';
import { isSession } from '../../core/session';
import { monotonicTime } from '../../files/autosave/record';
import { claimCopy, claimedCopies } from '../../files/autosave/recovery-claims';
import { cloudParentPath } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { serializeSession } from '../../session/format';
import type { SessionState } from '../../session/records';
import { BackupAudio } from './backup-audio';
import { describeBackupSource } from './backup-source';
import {
  type BackupManifest,
  type BackupMedia,
  expiredBackups,
  leastNeededBackups,
  newestFirst,
  offerableBackups,
  orderOf,
  sanitizeKey,
} from './manifest';
import type { BackupStore } from './store';

/** The last backup of a session, with the state that it has. */
interface LastBackup {
  readonly manifest: BackupManifest;
  readonly state: SessionState;
  readonly channels: readonly unknown[];
  /** Whether the session was saved or closed since. */
  readonly isSettled?: boolean;
}

/** Makes backups of open sessions with their audio in the browser's storage, and restores them. */
export class SessionBackup {
  readonly store: BackupStore;
  readonly #app: App;
  readonly #tab: string;
  readonly #audio: BackupAudio;
  readonly #backedUp = new WeakMap<SessionDocument, LastBackup>();
  /** The manifests of incomplete backups. The next backup of the session replaces them. */
  readonly #incomplete = new WeakMap<SessionDocument, BackupManifest>();
  /** The backups that sessions were restored from after a crash. */
  readonly #restoredFrom = new WeakMap<SessionDocument, BackupManifest>();
  /** `BackupManifest.order` of the last backup. */
  #order: number | undefined;
  #pass: Promise<void> | null = null;
  #deletion: Promise<boolean> | null = null;
  /** True while the user chooses a backup, or one is opened. */
  #isDeletionPaused = false;
  #timer: ReturnType<typeof setInterval> | undefined;
  #warned = false;

  constructor(app: App, store: BackupStore, tab: string) {
    this.#app = app;
    this.store = store;
    this.#tab = tab;
    this.#audio = new BackupAudio(store, tab, this);
    this.#schedule();
    app.on('prefs', (key) => {
      if (key === 'sessionBackup' || key === 'sessionBackupInterval') this.#schedule();
    });
    app.on('doc-change', (document, { kind }) => {
      if (kind === 'saved' && isSession(document) && !document.dirty) this.#markSettled(document);
    });
    // A take can't be repeated, and is complete now.
    app.on('take-end', () => void this.#runAgain());
    document.addEventListener('visibilitychange', async () => {
      if (!document.hidden || !app.prefs.get('sessionBackup')) return;
      // The current pass may have started before the last edits.
      await this.#pass;
      await this.run();
    });
  }

  /** Backs up all sessions that have changed. Concurrent calls share one pass. */
  run(): Promise<void> {
    this.#pass ??= this.#backUpAll().finally(() => {
      this.#pass = null;
    });
    return this.#pass;
  }

  /** Runs another pass after the current one, which may have started before the last changes. */
  async #runAgain(): Promise<void> {
    await this.#pass;
    const { autosave, prefs } = this.#app;
    if (!prefs.get('sessionBackup')) return;
    // The manifest refers to the autosaved copies.
    if (!autosave?.stopped) await autosave?.run();
    await this.run();
  }

  /**
   * Backs up a session. If the page is closed before it is complete, the backup has the session, the audio that was
   * written, and earlier versions of the rest.
   */
  async backup(session: SessionDocument): Promise<BackupManifest> {
    const savedAt = Date.now();
    const startedAt = monotonicTime();
    // Media files keep their names, by which they are found again.
    const { type, path, modified } = session.source;
    const folder = path && cloudParentPath(path);
    const stored = [...session.pool.values()].map(({ stored }) => stored?.path ?? '');
    const writable = new Set(folder ? stored.filter((path) => path.startsWith(`${folder}/`)) : []);
    const { text, media } = serializeSession(session, { shareFiles: true, folder, writable });
    const used = [...session.usedSources].flatMap((id) => session.pool.get(id) ?? []);
    const order = Math.max(savedAt, (this.#order ?? (await this.#lastOrder())) + 1);
    this.#order = order;
    const group = sanitizeKey(this.#tab, session.id);
    const facts = {
      version: 1,
      key: this.#incomplete.get(session)?.key ?? sanitizeKey(group, order.toString(36)),
      group,
      tab: this.#tab,
      name: session.name,
      source: type === 'ombrix' ? { type, path, modified } : { type },
      savedAt,
      order,
      replaces: this.#restoredFrom.get(session)?.key,
      text,
    } as const;
    const writeManifest = async (media: readonly BackupMedia[]) => {
      const keys = new Set(media.map((item) => item.key));
      const sources = used.map((source) => {
        const isKept = keys.has(this.#audio.keyOf(source.channels) ?? '');
        return describeBackupSource(this.#app, session, source, startedAt, isKept);
      });
      const offered = !this.#app.documents.includes(session);
      const manifest: BackupManifest = { ...facts, dirty: session.dirty, offered, media, sources };
      this.#incomplete.set(session, manifest);
      await this.store.writeManifest(manifest);
      return manifest;
    };
    const availableMedia = media.filter(({ channels }) => channels.length > 0);
    const manifest = await writeManifest(
      await this.#audio.write(session, availableMedia, startedAt, writeManifest),
    );
    this.#incomplete.delete(session);
    await this.#deleteExpired();
    return manifest;
  }

  /** Deletes the least needed backups to free some bytes. Returns false if all that are left may be needed. */
  freeQuota(bytes = 1): Promise<boolean> {
    // Concurrent calls share one deletion, since they lack the same storage.
    this.#deletion ??= this.#deleteLeastNeeded(bytes).finally(() => {
      this.#deletion = null;
    });
    return this.#deletion;
  }

  async #deleteLeastNeeded(bytes: number): Promise<boolean> {
    const manifests = await this.list();
    const expendable = this.#isDeletionPaused ? [] : leastNeededBackups(manifests, bytes);
    await this.#remove(expendable, manifests);
    return expendable.length > 0;
  }

  /** Runs `work` without deleting any backup meanwhile. */
  async withoutDeletion<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#isDeletionPaused = true;
    try {
      return await work();
    } finally {
      this.#isDeletionPaused = false;
    }
  }

  async list(): Promise<BackupManifest[]> {
    const manifests = await this.store.list().catch(() => []);
    return newestFirst(manifests);
  }

  /** Returns the backups to offer after a crash. Also deletes the audio of incomplete backups. */
  async check(): Promise<BackupManifest[]> {
    try {
      const manifests = await this.#deleteExpired();
      await this.#sweepMedia(manifests);
      const restored = await claimedCopies();
      return offerableBackups(manifests, await liveTabs(this.#tab)).filter(({ key }) => !restored.has(key));
    } catch {
      return [];
    }
  }

  async markOffered(manifests: readonly BackupManifest[], facts?: { settled: true }): Promise<void> {
    const offered = manifests.map((manifest) => ({ ...manifest, ...facts, offered: true }));
    await Promise.allSettled(
      offered.map((manifest) => this.store.writeManifest(manifest, { replaces: true })),
    );
  }

  /** Opens a backup as a new session or, after a crash, as the original one. */
  async restore(manifest: BackupManifest, { afterCrash = false } = {}): Promise<SessionDocument> {
    const { restoreBackup } = await import('./restore-backup');
    const options = { store: this.store, audio: this.#audio, afterCrash };
    const session = await restoreBackup(this.#app, manifest, options);
    if (afterCrash) {
      this.#restoredFrom.set(session, manifest);
      claimCopy(manifest.key);
      this.#settleWhenClosed(session);
    }
    return this.#app.addDocument(session);
  }

  #schedule(): void {
    const { prefs } = this.#app;
    clearInterval(this.#timer);
    if (!prefs.get('sessionBackup')) return;
    this.#timer = setInterval(() => void this.run(), prefs.get('sessionBackupInterval') * 60_000);
  }

  async #backUpAll(): Promise<void> {
    for (const session of this.#app.documents.filter(isSession)) {
      const { state, pool, usedSources } = session;
      const channels = [...usedSources].map((id) => pool.get(id)?.channels);
      const lastBackup = this.#backedUp.get(session);
      const isUpToDate =
        lastBackup?.state === state &&
        // Undoing beyond the saved state makes it unsaved again.
        !(lastBackup.isSettled && session.dirty) &&
        lastBackup.channels.every((source, index) => source === channels[index]) &&
        // Browsers can clear the storage of an open page.
        (await this.store.has(lastBackup.manifest.key));
      if (isUpToDate || (!lastBackup && !session.dirty) || session.renders?.busy) continue;
      try {
        const manifest = await this.backup(session);
        if (!lastBackup) this.#settleWhenClosed(session);
        this.#backedUp.set(session, { manifest, state, channels });
        // The session may have been saved or closed in the meantime.
        if (!session.dirty || !this.#app.documents.includes(session)) this.#markSettled(session);
      } catch (error) {
        console.error('[session backup]', error);
        if (!this.#warned) {
          const text = "Session backups could not be written to this browser's storage.";
          this.#app.notify(text, { error: true });
        }
        this.#warned = true;
      }
    }
  }

  /** Adds the listener outside of `#backUpAll`, whose closure would keep the audio of the first backup in memory. */
  #settleWhenClosed(session: SessionDocument): void {
    session.on('close', () => this.#markSettled(session));
  }

  /** Marks the backups of a session that was saved or closed, so that they are not offered. */
  #markSettled(session: SessionDocument): void {
    const backedUp = this.#backedUp.get(session);
    if (backedUp) this.#backedUp.set(session, { ...backedUp, isSettled: true });
    const manifests = [backedUp?.manifest, this.#incomplete.get(session), this.#restoredFrom.get(session)];
    void this.markOffered(
      manifests.filter((manifest) => manifest !== undefined),
      { settled: true },
    );
  }

  /** Deletes expired backups, and audio that only they used. Returns the rest. */
  async #deleteExpired(): Promise<BackupManifest[]> {
    const manifests = await this.store.list();
    const maxBackups = this.#app.prefs.get('sessionBackupMax');
    return this.#remove(
      this.#isDeletionPaused ? [] : expiredBackups(manifests, maxBackups, Date.now()),
      manifests,
    );
  }

  async #remove(
    removed: readonly BackupManifest[],
    manifests: readonly BackupManifest[],
  ): Promise<BackupManifest[]> {
    const left = manifests.filter((manifest) => !removed.includes(manifest));
    for (const { key } of removed) await this.store.remove(key);
    if (removed.length > 0) await this.#sweepMedia(left, removed);
    return left;
  }

  async #sweepMedia(
    manifests: readonly BackupManifest[],
    removed?: readonly BackupManifest[],
  ): Promise<void> {
    const tab = this.#tab;
    const keysInUse = this.#audio.keysInUse;
    await this.store.sweepMedia(manifests, { tab, liveTabs: await liveTabs(tab), keysInUse, removed });
  }

  /** `BackupManifest.order` of the newest backup in the storage. */
  async #lastOrder(): Promise<number> {
    const [last] = await this.list();
    return last ? orderOf(last) : 0;
  }
}

declare module '../../core/services' {
  interface AppServices {
    sessionBackup?: SessionBackup;
  }
}
