import type { App } from '../../core/app';
import { Emitter } from '../../core/emitter';
import { failureText } from '../../core/failure-text';
import { importsFolder } from '../../core/storage-place';
import {
  appFolder,
  cloudHomeFolder,
  cloudParentPath,
  cloudPathExists,
  isCloudSignedIn,
  isFolderItem,
  listCloudFolder,
  signInToCloud,
} from '../sdk';
import { listImports } from './imports';
import {
  addLocalFolder,
  isLocalFolderPath,
  type LocalFolderRoot,
  listLocalFolder,
  listLocalFolderRoots,
  localFolderParentPath,
  localFolderPermission,
  localFolderRootPath,
  parseLocalFolderPath,
  readLocalStats,
  removeLocalFolderRoot,
} from './local-folders';
import { type Crumb, type MediaItem, mediaBreadcrumbs, sortMediaItems } from './media-items';
import { forgetProbes, probeItems } from './probes';

/** A folder in the tree. Its children are loaded lazily. */
export interface FolderNode {
  readonly children?: readonly string[];
  readonly expanded: boolean;
}

/** The number of local files whose sizes are read concurrently. */
const statBatchSize = 250;

interface MediaFolderEvents {
  /** The current folder, its loading state or the list of locations has changed. */
  change: [];
  /** Properties of files were read. */
  probed: [];
}

/** The model of the Media Browser: its current folder with its items, and the tree of known folders. */
export class MediaFolders extends Emitter<MediaFolderEvents> {
  folder: string;
  items: readonly MediaItem[] = [];
  loading = false;
  error = '';
  /** The user's home folder in the storage. Null: not signed in. */
  home: string | null = null;
  roots: readonly LocalFolderRoot[] = [];
  readonly permissions = new Map<string, PermissionState>();
  readonly nodes = new Map<string, FolderNode>();
  started = false;
  /** Incremented with each opened folder, to ignore outdated responses. */
  #visit = 0;
  readonly #app: App;

  constructor(app: App) {
    super();
    this.#app = app;
    this.folder = app.prefs.get('mediaFolder');
  }

  /** Whether there is any location to browse. */
  get hasLocations(): boolean {
    return isCloudSignedIn() || this.roots.length > 0;
  }

  get isAtTop(): boolean {
    const { folder } = this;
    if (!folder || folder === this.home || folder === '/' || folder === importsFolder) return true;
    return isLocalFolderPath(folder) && parseLocalFolderPath(folder).parts.length === 0;
  }

  get crumbs(): Crumb[] {
    if (!this.folder) return [];
    const crumbs = mediaBreadcrumbs(this.folder, this.rootOf(this.folder)?.name);
    const { home } = this;
    if (!home || isLocalFolderPath(this.folder) || !isInside(this.folder, home)) return crumbs;
    return crumbs
      .filter(({ path }) => isInside(path, home))
      .map((crumb) => (crumb.path === home ? { ...crumb, name: 'Home' } : crumb));
  }

  rootOf(path: string): LocalFolderRoot | undefined {
    return isLocalFolderPath(path)
      ? this.roots.find(({ id }) => id === parseLocalFolderPath(path).rootId)
      : undefined;
  }

  /** Loads the locations, and opens the last folder or else the first location. */
  async start(): Promise<void> {
    this.started = true;
    const visit = this.#visit;
    await this.loadRoots();
    this.home = isCloudSignedIn() ? await cloudHomeFolder() : null;
    if (this.home) this.#setNode(this.home, { ...this.nodes.get(this.home), expanded: true });
    const folder = await this.#initialFolder();
    // The user may have opened another folder meanwhile.
    if (visit !== this.#visit) this.emit('change');
    else if (folder) await this.open(folder);
    else {
      this.folder = '';
      this.items = [];
      this.emit('change');
    }
  }

  async loadRoots(): Promise<void> {
    this.roots = await listLocalFolderRoots();
    for (const { id, handle } of this.roots) {
      this.permissions.set(id, await localFolderPermission(handle));
      const path = localFolderRootPath(id);
      if (!this.nodes.has(path)) this.#setNode(path, { expanded: false });
    }
  }

  async signIn(): Promise<void> {
    try {
      if (!(await signInToCloud())) return;
      await this.#app.refreshAccount?.();
      await this.start();
    } catch (error) {
      this.#app.notify(failureText(error, 'Sign in failed.'), { error: true });
    }
  }

  /** Lets the user add a folder of the device, and opens it. */
  async addRoot(): Promise<void> {
    try {
      const root = await addLocalFolder();
      if (!root) return;
      await this.loadRoots();
      await this.open(localFolderRootPath(root.id));
    } catch (error) {
      this.#app.notify(failureText(error, 'The folder could not be added.'), { error: true });
    }
  }

  async removeRoot({ id }: LocalFolderRoot): Promise<void> {
    await removeLocalFolderRoot(id);
    const path = localFolderRootPath(id);
    for (const known of this.nodes.keys()) if (isInside(known, path)) this.nodes.delete(known);
    if (isInside(this.folder, path)) await this.start();
    else {
      await this.loadRoots();
      this.emit('change');
    }
  }

  /** Requests access to a folder if needed. Call it only after a click. */
  async requestAccess(path: string): Promise<boolean> {
    if (!isLocalFolderPath(path)) return true;
    const root = this.rootOf(path);
    if (!root) return false;
    const permission = await localFolderPermission(root.handle, { request: true });
    this.permissions.set(root.id, permission);
    return permission === 'granted';
  }

  /** Opens a folder. `force` reads the properties of its files again. */
  async open(path: string, { force = false } = {}): Promise<void> {
    if (!(await this.requestAccess(path))) {
      this.#app.notify('Allow access to this folder to browse it.');
      this.emit('change');
      return;
    }
    const visit = ++this.#visit;
    const isCurrent = () => visit === this.#visit;
    this.folder = path;
    this.loading = true;
    this.error = '';
    this.items = [];
    this.#app.prefs.set('mediaFolder', path);
    this.emit('change');
    try {
      const items = sortMediaItems(await this.#list(path));
      if (!isCurrent()) return;
      this.items = items;
      this.#setNode(path, { expanded: true, children: foldersIn(items) });
    } catch (error) {
      if (!isCurrent()) return;
      this.error = failureText(error, 'This folder could not be read.');
    }
    this.loading = false;
    this.emit('change');
    void this.#openAncestors(isCurrent);
    if (isLocalFolderPath(path)) await this.#readStats(isCurrent);
    if (!isCurrent()) return;
    if (force) forgetProbes(this.items);
    await probeItems(this.items, this.roots, isCurrent, () => this.emit('probed'));
  }

  /** Reloads the list of the current folder, and shows the old one meanwhile. */
  async relist(): Promise<void> {
    const { folder: path } = this;
    // Relisting cancels the loading of a folder, and would not report its errors.
    if (this.loading) return this.open(path);
    const visit = ++this.#visit;
    const isCurrent = () => visit === this.#visit;
    const items = await this.#list(path).then(sortMediaItems, () => null);
    if (!items || !isCurrent()) return;
    this.items = items;
    this.loading = false;
    this.#setNode(path, { expanded: true, children: foldersIn(items) });
    this.emit('change');
    await probeItems(items, this.roots, isCurrent, () => this.emit('probed'));
  }

  /** Reads the sizes and times of local files in batches, in the order of the list. */
  async #readStats(isCurrent: () => boolean): Promise<void> {
    for (let start = 0; start < this.items.length; start += statBatchSize) {
      const known = await readLocalStats<MediaItem>(this.items.slice(start, start + statBatchSize));
      if (!isCurrent()) return;
      this.items = this.items.toSpliced(start, known.length, ...known);
      this.emit('probed');
    }
  }

  async openParent(): Promise<void> {
    if (this.isAtTop) return;
    await this.open(
      isLocalFolderPath(this.folder) ? localFolderParentPath(this.folder) : cloudParentPath(this.folder),
    );
  }

  /** Expands or collapses a folder in the tree. */
  async toggle(path: string): Promise<void> {
    const node = this.nodes.get(path);
    if (!node?.expanded && !(await this.requestAccess(path))) return;
    this.#setNode(path, { ...node, expanded: !node?.expanded });
    this.emit('change');
    if (!node?.children && !node?.expanded) await this.#loadChildren(path);
  }

  async #initialFolder(): Promise<string | undefined> {
    const { folder, home } = this;
    const root = this.rootOf(folder);
    if (root && this.permissions.get(root.id) === 'granted') return folder;
    if (home && (isInside(folder, home) || folder === importsFolder)) return folder;
    if (home) {
      const own = await appFolder();
      return (await cloudPathExists(own)) ? own : home;
    }
    const open = this.roots.find(({ id }) => this.permissions.get(id) === 'granted');
    return open && localFolderRootPath(open.id);
  }

  #list(path: string): Promise<MediaItem[]> {
    if (path === importsFolder) return listImports();
    return isLocalFolderPath(path) ? listLocalFolder(this.roots, path) : listCloudFolder(path);
  }

  async #loadChildren(path: string): Promise<void> {
    const items = sortMediaItems(await this.#list(path).catch(() => []));
    this.#setNode(path, { expanded: true, children: foldersIn(items) });
    this.emit('change');
  }

  /** Expands the ancestors of the current folder, and the home folder. */
  async #openAncestors(isCurrent: () => boolean): Promise<void> {
    const { home } = this;
    if (home && !this.nodes.get(home)?.children) await this.#loadChildren(home);
    for (const { path } of this.crumbs.slice(0, -1)) {
      if (!isCurrent()) return;
      const node = this.nodes.get(path);
      if (!node?.children) await this.#loadChildren(path);
      else if (!node.expanded) this.#setNode(path, { ...node, expanded: true });
    }
    if (isCurrent()) this.emit('change');
  }

  #setNode(path: string, node: FolderNode): void {
    this.nodes.set(path, node);
    for (const child of node.children ?? [])
      if (!this.nodes.has(child)) this.nodes.set(child, { expanded: false });
  }
}

function foldersIn(items: readonly MediaItem[]): string[] {
  return items.filter(isFolderItem).map(({ path }) => path);
}

function isInside(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`);
}
