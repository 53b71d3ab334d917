import type { App } from '../../core/app';
import { importsFolder } from '../../core/storage-place';
import { type OpenableItem, openItems } from '../open';
import { cloudParentPath, isFolderItem } from '../sdk';
import { insertOpened } from './insert-opened';
import { resolveDroppedItems } from './local-folders';
import type { MediaFolders } from './media-folders';
import { filterMediaItems, isAudioFileName, type MediaItem, referenceTo } from './media-items';

/** The filtered list of the current folder, with its selection and the actions for that. */
export class MediaListing {
  readonly #app: App;
  readonly #folders: MediaFolders;
  #query = '';
  #items: readonly MediaItem[] = [];
  #selected: MediaItem | null = null;
  /**
   * The path of the item to select as soon as it is listed, so that a folder that is opened again has its old
   * selection.
   */
  #selectedPath = '';

  constructor(app: App, folders: MediaFolders) {
    this.#app = app;
    this.#folders = folders;
  }

  get items(): readonly MediaItem[] {
    return this.#items;
  }

  get selected(): MediaItem | null {
    return this.#selected;
  }

  /** The selected item, unless that is a folder. */
  get selectedFile(): MediaItem | null {
    return this.#selected && !isFolderItem(this.#selected) ? this.#selected : null;
  }

  /** Whether files can be inserted. If no session is open, a new one is created. */
  get canInsert(): boolean {
    return this.#app.commands.get('mt.insertFiles') !== undefined;
  }

  /** Updates the list from the current folder. */
  update(): void {
    const audioOnly = this.#app.prefs.get('mediaAudioOnly');
    this.#items = filterMediaItems(this.#folders.items, { query: this.#query, audioOnly });
    this.#selected = this.#items.find(({ path }) => path === this.#selectedPath) ?? null;
  }

  search(query: string): void {
    this.#query = query;
    this.update();
  }

  select(item: MediaItem): void {
    this.#selectedPath = item.path;
    this.#selected = item;
  }

  /** Opens the selected folder or file. */
  async open(): Promise<void> {
    if (this.#selected && isFolderItem(this.#selected)) return this.#folders.open(this.#selected.path);
    const opened = await openItems(this.#app, await this.#openable());
    if (opened.length > 0) this.#app.dock?.openPanel('editor');
  }

  /** Inserts the selected file into the session. */
  async insert(): Promise<void> {
    await insertOpened(this.#app, await openItems(this.#app, await this.#openable(), { activate: false }));
  }

  /** Opens the folder of a stored file and selects it, after clearing filters that would hide it. */
  async reveal(path: string): Promise<void> {
    if (!this.#folders.started) void this.#folders.start();
    if (!isAudioFileName(path)) this.#app.prefs.set('mediaAudioOnly', false);
    this.#query = '';
    this.#selectedPath = path;
    const parent = cloudParentPath(path);
    // All imported files are shown in one list, not in their separate folders.
    await this.#folders.open(parent.startsWith(`${importsFolder}/`) ? importsFolder : parent);
  }

  async #openable(): Promise<OpenableItem[]> {
    const file = this.selectedFile;
    return file ? ((await resolveDroppedItems([referenceTo(file)])) as OpenableItem[]) : [];
  }
}
