import type { App } from '../../core/app';
import { importsFolder } from '../../core/storage-place';
import { type OpenableItem, openItems } from '../open';
import { cloudParentPath, isFolderItem } from '../sdk';
import { insertOpened } from './insert-opened';
import { resolveDroppedItems } from './local-folders';
import type { MediaFolders } from './media-folders';
import { filterMediaItems, isAudioFileName, type MediaItem, referenceTo } from './media-items';

/** What of the current folder is listed, which of it is selected, and what can be done with that. */
export class MediaListing {
  readonly #app: App;
  readonly #folders: MediaFolders;
  #query = '';
  #items: readonly MediaItem[] = [];
  #selected: MediaItem | null = null;
  /** Of what is selected as soon as it is listed: who comes back to a folder finds the place where they left it. */
  #path = '';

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

  /** What is selected, unless that is a folder. */
  get selectedFile(): MediaItem | null {
    return this.#selected && !isFolderItem(this.#selected) ? this.#selected : null;
  }

  /** Where no session is open, one is made. */
  get canInsert(): boolean {
    return this.#app.commands.get('mt.insertFiles') !== undefined;
  }

  /** Takes over what the folder holds by now. */
  update(): void {
    const audioOnly = this.#app.prefs.get('mediaAudioOnly');
    this.#items = filterMediaItems(this.#folders.items, { query: this.#query, audioOnly });
    this.#selected = this.#items.find(({ path }) => path === this.#path) ?? null;
  }

  search(query: string): void {
    this.#query = query;
    this.update();
  }

  select(item: MediaItem): void {
    this.#path = item.path;
    this.#selected = item;
  }

  /** Goes into the selected folder, or opens the file. */
  async open(): Promise<void> {
    if (this.#selected && isFolderItem(this.#selected)) return this.#folders.open(this.#selected.path);
    const opened = await openItems(this.#app, await this.#openable());
    if (opened.length > 0) this.#app.dock?.openPanel('editor');
  }

  /** Puts the selected file on a track. */
  async insert(): Promise<void> {
    await insertOpened(this.#app, await openItems(this.#app, await this.#openable(), { activate: false }));
  }

  /** Goes to a stored file, whatever was searched for. */
  async reveal(path: string): Promise<void> {
    if (!this.#folders.started) void this.#folders.start();
    if (!isAudioFileName(path)) this.#app.prefs.set('mediaAudioOnly', false);
    this.#query = '';
    this.#path = path;
    const parent = cloudParentPath(path);
    // Imported files stand side by side, not in their own folders.
    await this.#folders.open(parent.startsWith(`${importsFolder}/`) ? importsFolder : parent);
  }

  async #openable(): Promise<OpenableItem[]> {
    const file = this.selectedFile;
    return file ? ((await resolveDroppedItems([referenceTo(file)])) as OpenableItem[]) : [];
  }
}
