import type { App } from '../../core/app';
import { liveTabs } from '../../core/live-tabs';
import { isSession } from '../../core/session';
import { increasingTime } from '../../files/autosave/record';
import { claimCopy, claimedCopies } from '../../files/autosave/recovery-claims';
import { cloudParentPath } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { serializeSession } from '../../session/format';
import type { SessionState } from '../../session/records';
import { describeSource } from './after-crash';
import { BackupSounds } from './backup-sounds';
import {
  type BackupManifest,
  type BackupMedia,
  cleanKey,
  expiredBackups,
  leastNeededBackups,
  newestFirst,
  offerableBackups,
  orderOf,
} from './manifest';
import type { BackupStore } from './store';

/** What was last backed up of a session. */
interface BackedUp {
  readonly manifest: BackupManifest;
  readonly state: SessionState;
  readonly sounds: readonly unknown[];
  /** The user has saved or closed the session since. */
  readonly isSettled?: boolean;
}

/** Keeps backups of open sessions with their sounds in this browser, and opens them again. */
export class SessionBackup {
  readonly store: BackupStore;
  readonly #app: App;
  readonly #tab: string;
  readonly #sounds: BackupSounds;
  readonly #backedUp = new WeakMap<SessionDocument, BackedUp>();
  /** Backups that came to no end yet. The next one of the session takes their place. */
  readonly #unfinished = new WeakMap<SessionDocument, BackupManifest>();
  /** What sessions came back from after a crash. */
  readonly #origins = new WeakMap<SessionDocument, BackupManifest>();
  /** The order of the last backup. */
  #order: number | undefined;
  #pass: Promise<void> | null = null;
  #deletion: Promise<boolean> | null = null;
  /** Somebody is choosing among them, or opening one. */
  #keepsAll = false;
  #timer: ReturnType<typeof setInterval> | undefined;
  #warned = false;

  constructor(app: App, store: BackupStore, tab: string) {
    this.#app = app;
    this.store = store;
    this.#tab = tab;
    this.#sounds = new BackupSounds(store, tab, this);
    this.#schedule();
    app.on('prefs', (key) => {
      if (key === 'sessionBackup' || key === 'sessionBackupInterval') this.#schedule();
    });
    app.on('doc-change', (document, { kind }) => {
      if (kind === 'saved' && isSession(document) && !document.dirty) this.#settle(document);
    });
    // A take cannot be played again, and all of it is there by now.
    app.on('take-end', () => void this.#runAnew());
    document.addEventListener('visibilitychange', async () => {
      if (!document.hidden || !app.prefs.get('sessionBackup')) return;
      // It may have begun before the last edits.
      await this.#pass;
      await this.run();
    });
  }

  /** Backs up what has changed. Joins a pass that is under way. */
  run(): Promise<void> {
    this.#pass ??= this.#backUpAll().finally(() => {
      this.#pass = null;
    });
    return this.#pass;
  }

  /** Also backs up what has changed since a pass began that is still under way. */
  async #runAnew(): Promise<void> {
    await this.#pass;
    const { autosave, prefs } = this.#app;
    if (!prefs.get('sessionBackup')) return;
    // The backup names the copies that it stands in for.
    if (!autosave?.stopped) await autosave?.run();
    await this.run();
  }

  /**
   * Writes what is not there yet. Should the page end in the middle of that, the backup has the session with all that was
   * written, and the rest as it was backed up before.
   */
  async backup(session: SessionDocument): Promise<BackupManifest> {
    const savedAt = Date.now();
    const begun = increasingTime();
    // Its own media keep their names, under which they are found again.
    const { type, path, modified } = session.source;
    const folder = path && cloudParentPath(path);
    const stored = [...session.pool.values()].map(({ stored }) => stored?.path ?? '');
    const own = new Set(folder ? stored.filter((path) => path.startsWith(`${folder}/`)) : []);
    const { text, media } = serializeSession(session, { shareFiles: true, folder, own });
    const used = [...session.usedSources].flatMap((id) => session.pool.get(id) ?? []);
    const order = Math.max(savedAt, (this.#order ?? (await this.#lastOrder())) + 1);
    this.#order = order;
    const group = cleanKey(this.#tab, session.id);
    const facts = {
      version: 1,
      key: this.#unfinished.get(session)?.key ?? cleanKey(group, order.toString(36)),
      group,
      tab: this.#tab,
      name: session.name,
      source: type === 'ombrix' ? { type, path, modified } : { type },
      savedAt,
      order,
      replaces: this.#origins.get(session)?.key,
      text,
    } as const;
    const note = async (media: readonly BackupMedia[]) => {
      const keys = new Set(media.map((item) => item.key));
      const sources = used.map((source) => {
        const isKept = keys.has(this.#sounds.keyOf(source.channels) ?? '');
        return describeSource(this.#app, source, begun, isKept);
      });
      const offered = !this.#app.documents.includes(session);
      const manifest: BackupManifest = { ...facts, dirty: session.dirty, offered, media, sources };
      this.#unfinished.set(session, manifest);
      await this.store.writeManifest(manifest);
      return manifest;
    };
    const sounds = media.filter(({ channels }) => channels.length > 0);
    const manifest = await note(await this.#sounds.write(session, sounds, begun, note));
    this.#unfinished.delete(session);
    await this.#expire();
    return manifest;
  }

  /**
   * Deletes the backups that are needed least, until their sounds amount to so many bytes. Returns false if all that are left
   * may be needed.
   */
  freeQuota(bytes = 1): Promise<boolean> {
    // Concurrent calls have failed for the same lack of room.
    this.#deletion ??= this.#deleteLeastNeeded(bytes).finally(() => {
      this.#deletion = null;
    });
    return this.#deletion;
  }

  async #deleteLeastNeeded(bytes: number): Promise<boolean> {
    const manifests = await this.list();
    const expendable = this.#keepsAll ? [] : leastNeededBackups(manifests, bytes);
    await this.#remove(expendable, manifests);
    return expendable.length > 0;
  }

  /** Runs work during which no backup goes. */
  async keepAll<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#keepsAll = true;
    try {
      return await work();
    } finally {
      this.#keepsAll = false;
    }
  }

  /** All backups, the newest first. */
  async list(): Promise<BackupManifest[]> {
    const manifests = await this.store.list().catch(() => []);
    return newestFirst(manifests);
  }

  /** What tabs that are gone have left unsaved. Sounds of backups that they never finished go. */
  async check(): Promise<BackupManifest[]> {
    try {
      const manifests = await this.#expire();
      await this.#sweepSounds(manifests);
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

  /** Opens a backup as a session of its own or, after a crash, as the one that it was. */
  async restore(manifest: BackupManifest, { afterCrash = false } = {}): Promise<SessionDocument> {
    const { restoreBackup } = await import('./restore-backup');
    const options = { store: this.store, sounds: this.#sounds, afterCrash };
    const session = await restoreBackup(this.#app, manifest, options);
    if (afterCrash) {
      this.#origins.set(session, manifest);
      claimCopy(manifest.key);
      session.on('close', () => this.#settle(session));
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
      const sounds = [...usedSources].map((id) => pool.get(id)?.channels);
      const known = this.#backedUp.get(session);
      const isKnown =
        known?.state === state &&
        // Whoever goes back behind what was saved has unsaved work again.
        !(known.isSettled && session.dirty) &&
        known.sounds.every((sound, index) => sound === sounds[index]) &&
        // Browsers may clear what a page has stored while it is open.
        (await this.store.has(known.manifest.key));
      if (isKnown || (!known && !session.dirty) || session.renders?.busy) continue;
      try {
        const manifest = await this.backup(session);
        if (!known) session.on('close', () => this.#settle(session));
        this.#backedUp.set(session, { manifest, state, sounds });
        // The user may have saved or closed it while that was written.
        if (!session.dirty || !this.#app.documents.includes(session)) this.#settle(session);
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

  /** The user has decided about what is in the backup. */
  #settle(session: SessionDocument): void {
    const backedUp = this.#backedUp.get(session);
    if (backedUp) this.#backedUp.set(session, { ...backedUp, isSettled: true });
    const manifests = [backedUp?.manifest, this.#unfinished.get(session), this.#origins.get(session)];
    void this.markOffered(
      manifests.filter((manifest) => manifest !== undefined),
      { settled: true },
    );
  }

  /** Removes what is too old or too much, with the sounds that only it had. Returns the rest. */
  async #expire(): Promise<BackupManifest[]> {
    const manifests = await this.store.list();
    const most = this.#app.prefs.get('sessionBackupMax');
    return this.#remove(this.#keepsAll ? [] : expiredBackups(manifests, most, Date.now()), manifests);
  }

  async #remove(
    removed: readonly BackupManifest[],
    manifests: readonly BackupManifest[],
  ): Promise<BackupManifest[]> {
    const left = manifests.filter((manifest) => !removed.includes(manifest));
    for (const { key } of removed) await this.store.remove(key);
    if (removed.length > 0) await this.#sweepSounds(left, removed);
    return left;
  }

  async #sweepSounds(
    manifests: readonly BackupManifest[],
    removed?: readonly BackupManifest[],
  ): Promise<void> {
    const tab = this.#tab;
    const using = this.#sounds.inUse;
    await this.store.sweepMedia(manifests, { tab, liveTabs: await liveTabs(tab), using, removed });
  }

  /** Of the backups that earlier pages have made. */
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
