import type { App } from '../../core/app';
import { fileExtension } from '../../core/file-names';
import { clamp } from '../../core/numbers';
import { isSessionFileName } from '../../core/session';
import { formatFileSize } from '../../core/ui/byte-size';
import { buildElement } from '../../core/ui/element';
import { createIcon } from '../../core/ui/icons';
import { buildLongName } from '../../core/ui/long-name';
import type { MenuItem } from '../../core/ui/menu-items';
import { buildColumnHead, VirtualTable } from '../../core/ui/table/virtual-table';
import { isFolderItem, ombrixSdk } from '../sdk';
import { deleteStored } from './delete-stored';
import type { MediaFolders } from './media-folders';
import {
  formatMediaTime,
  isAudioFileName,
  isLocalItem,
  type MediaItem,
  mediaItemsMime,
  probeSummary,
  referenceTo,
} from './media-items';
import type { MediaListing } from './media-listing';
import type { MediaPreview } from './media-preview';
import { probeOf } from './probes';

export interface FileTableActions {
  /** Called after the selection has changed. */
  onSelect(): void;
  /** Opens the selected file or folder. */
  open(): Promise<void>;
  /** Inserts the selected file into the session. */
  insert(): Promise<void>;
}

/** The table of files in the current folder, which can be selected, previewed, dragged and opened. */
export function createFileTable(
  app: App,
  folders: MediaFolders,
  list: MediaListing,
  preview: MediaPreview,
  { onSelect, open, insert }: FileTableActions,
) {
  const table = new VirtualTable<MediaItem>({
    label: 'Files',
    keyOf: ({ path }) => path,
    createRow,
    dependenciesOf: (item) => [item, probeOf(item), item === list.selected, isTabStop(item)],
  });
  table.setColumns([
    buildColumnHead('Name'),
    buildColumnHead('Duration', { width: 'var(--time-width)' }),
    buildColumnHead('Format', { width: 'var(--format-width)' }),
    buildColumnHead('Size', { width: 'var(--size-width)' }),
  ]);

  // Roving tabindex: Tab leads to a single row, and arrow keys to the others.
  const isTabStop = (item: MediaItem) => item === (list.selected ?? list.items[0]);

  function createRow(item: MediaItem): HTMLTableRowElement {
    const { name, size = 0 } = item;
    const isFolder = isFolderItem(item);
    const facts = isFolder ? undefined : probeOf(item);
    const fileIcon = isSessionFileName(name) ? 'mode-multitrack' : 'file-plus';
    const icon = isFolder ? 'folder' : isAudioFileName(name) ? 'file-audio' : fileIcon;
    const format = (facts && probeSummary(facts)) || fileExtension(name).toUpperCase();
    return buildElement(
      'tr',
      {
        draggable: !isFolder,
        tabindex: isTabStop(item) ? 0 : -1,
        'aria-selected': String(item === list.selected),
      },
      buildElement(
        'td',
        { title: name, 'aria-label': name, translate: 'no' },
        createIcon(icon, 14),
        buildLongName(name),
      ),
      buildElement('td.number', facts?.duration ? formatMediaTime(facts.duration) : ''),
      buildElement('td', isFolder ? 'Folder' : format),
      buildElement('td.number', isFolder ? '' : formatFileSize(size)),
    );
  }

  function select(item: MediaItem, { play = true } = {}): void {
    list.select(item);
    onSelect();
    table.focus(item);
    const isAudio = list.selectedFile && isAudioFileName(item.name);
    if (play && isAudio && app.prefs.get('mediaAutoPlay')) void preview.play(item);
  }

  table.body.addEventListener('click', (event) => {
    const item = table.itemAt(event.target);
    if (item) select(item);
  });
  table.body.addEventListener('dblclick', () => void open());
  table.body.addEventListener('dragstart', (event) => {
    const item = table.itemAt(event.target);
    if (!item || !event.dataTransfer) return;
    event.dataTransfer.setData(mediaItemsMime, JSON.stringify([referenceTo(item)]));
    event.dataTransfer.setData('text/plain', item.name);
    event.dataTransfer.effectAllowed = 'copy';
  });
  table.body.addEventListener('contextmenu', (event) => {
    const item = table.itemAt(event.target);
    if (!item) return;
    event.preventDefault();
    event.stopPropagation();
    select(item, { play: false });
    const isFolder = isFolderItem(item);
    const items: MenuItem[] = [{ type: 'cmd', label: isFolder ? 'Open Folder' : 'Open', run: open }];
    if (!isFolder && list.canInsert)
      items.push({ type: 'cmd', label: 'Insert into Multitrack', run: insert });
    if (!isFolder && isAudioFileName(item.name)) {
      items.push({ type: 'sep' }, { type: 'cmd', label: 'Play Preview', run: () => preview.play(item) });
    }
    if (ombrixSdk()?.fs.delete && !isLocalItem(item)) {
      const run = async () => {
        const index = list.items.indexOf(item);
        const neighbour = list.items[index + 1] ?? list.items[index - 1];
        if (!(await deleteStored(app, item.path))) return;
        preview.stop();
        if (neighbour) select(neighbour, { play: false });
      };
      items.push({ type: 'sep' }, { type: 'cmd', label: 'Delete...', run });
    }
    app.openMenu(items, { x: event.clientX, y: event.clientY });
  });
  table.el.addEventListener('keydown', (event) => {
    const focused = table.itemAt(event.target);
    // Tab can focus a row that is not selected yet.
    if (focused && !list.selected && (event.key === 'Enter' || event.key === ' '))
      select(focused, { play: false });
    const { items, selected, selectedFile: file } = list;
    const last = items.length - 1;
    const index = selected ? items.indexOf(selected) : -1;
    const to = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: last }[event.key];
    if (event.key === 'Backspace' || (event.altKey && event.key === 'ArrowUp')) void folders.openParent();
    else if (event.ctrlKey || event.metaKey || event.altKey) return;
    else if (to !== undefined && last >= 0) select(items[clamp(to, 0, last)]);
    else if (event.key === 'Enter') void open();
    else if (event.key === ' ' && file) preview.toggle(file);
    else return;
    event.preventDefault();
    event.stopPropagation();
  });

  return {
    el: table.el,
    draw() {
      const { items, loading, error, folder } = folders;
      const empty = items.length > 0 ? 'No matching files' : 'This folder is empty';
      table.show(
        list.items,
        !folder ? 'Choose a folder on the left.' : loading ? 'Loading...' : error || empty,
      );
    },
    /** Scrolls to the selected item. */
    reveal() {
      if (list.selected) table.reveal(list.selected);
    },
    /** Returns false if the table is empty. */
    focus(): boolean {
      const item = list.selected ?? list.items[0];
      if (item) table.focus(item);
      return item !== undefined;
    },
  };
}
