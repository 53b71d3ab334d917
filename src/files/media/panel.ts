import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { fileExtension } from '../../core/file-names';
import { clamp } from '../../core/numbers';
import { isSessionFileName } from '../../core/session';
import { formatFileSize } from '../../core/ui/byte-size';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import type { MenuItem } from '../../core/ui/menu-items';
import { buildColumnHead, LongTable } from '../../core/ui/table/long-table';
import { keepTypingKeys } from '../../core/ui/text-keys';
import { isFolderItem, ombrixSdk } from '../sdk';
import { createFolderTree } from './folder-tree';
import { localFoldersSupported } from './local-folders';
import { MediaFolders } from './media-folders';
import {
  formatSeconds,
  isAudioFileName,
  type MediaItem,
  mediaItemsMime,
  probeSummary,
  referenceTo,
} from './media-items';
import { MediaListing } from './media-listing';
import { MediaPreview } from './media-preview';
import './panel.css';
import { probeOf } from './probes';

export interface MediaBrowserPane extends PanelInstance {
  navigate(path: string): Promise<void>;
  /** Shows a stored file in its folder. */
  reveal(path: string): Promise<void>;
}

/** Finds sound in the storage and in folders of the device, and plays it before it is opened. */
export function createMediaBrowserPane(app: App): MediaBrowserPane {
  const { prefs } = app;
  const folders = new MediaFolders(app);
  const list = new MediaListing(app, folders);
  let shown = false;
  /** Files were stored while nobody looked. */
  let isStale = false;
  const preview = new MediaPreview(app, folders, () => list.selectedFile);

  const up = buildIconButton('corner-left-up', 'Up One Level', { onclick: () => folders.openParent() });
  const refresh = buildIconButton('refresh-cw', 'Refresh', {
    onclick: () => folders.open(folders.folder, { force: true }),
  });
  const add = buildIconButton('folder-plus', 'Add a Folder from This Device', {
    hidden: !localFoldersSupported,
    onclick: () => folders.addRoot(),
  });
  const crumbs = buildElement('nav.crumbs', { 'aria-label': 'Folder path' });
  const search = buildElement('input', {
    type: 'search',
    placeholder: 'Search',
    'aria-label': 'Search this folder',
    oninput: () => {
      list.search(search.value);
      drawTable();
    },
    onkeydown: keepTypingKeys,
  });
  const audioOnly = buildIconButton('file-audio', 'Show only audio files', {
    onclick: () => {
      prefs.toggle('mediaAudioOnly');
      list.update();
      drawTable();
    },
  });
  const tree = createFolderTree(app, folders);
  const table = new LongTable<MediaItem>({
    label: 'Files',
    keyOf: ({ path }) => path,
    createRow,
    partsOf: (item) => [item, probeOf(item), item === list.selected, isReachable(item)],
  });
  table.setColumns([
    buildColumnHead('Name'),
    buildColumnHead('Duration', { width: 'var(--time-width)' }),
    buildColumnHead('Format', { width: 'var(--format-width)' }),
    buildColumnHead('Size', { width: 'var(--size-width)' }),
  ]);
  const button = (label: string, onclick: () => void, className = 'button') =>
    buildElement('button', { class: className, type: 'button', onclick }, label);
  const open = button('Open', () => void openSelected(), 'button primary');
  const insert = button('Insert into Multitrack', () => void insertSelected());
  const gate = buildElement('div.empty-state.media-gate');
  const content = buildElement(
    'div.media-content',
    buildElement('div.toolbar', up, refresh, add, crumbs, search, audioOnly),
    buildElement('div.media-parts', tree.el, table.el),
    buildElement('div.media-footer', preview.el, buildElement('div.field', open, insert)),
  );
  const el = buildElement('div.media-browser', content, gate);

  const isReachable = (item: MediaItem) => item === (list.selected ?? list.items[0]);

  function createRow(item: MediaItem): HTMLTableRowElement {
    const { name, size = 0 } = item;
    const isFolder = isFolderItem(item);
    const facts = isFolder ? undefined : probeOf(item);
    const fileIcon = isSessionFileName(name) ? 'mode-multitrack' : 'file-plus';
    const icon = isFolder ? 'folder' : isAudioFileName(name) ? 'file-audio' : fileIcon;
    const format = facts ? probeSummary(facts) : fileExtension(name).toUpperCase();
    return buildElement(
      'tr',
      {
        draggable: !isFolder,
        tabindex: isReachable(item) ? 0 : -1,
        'aria-selected': String(item === list.selected),
      },
      buildElement('td', { title: name }, createIcon(icon, 14), buildElement('span', name)),
      buildElement('td.number', facts?.duration ? formatSeconds(facts.duration) : ''),
      buildElement('td', isFolder ? 'Folder' : format),
      buildElement('td.number', isFolder ? '' : formatFileSize(size)),
    );
  }

  function select(item: MediaItem, { play = true } = {}): void {
    list.select(item);
    drawTable();
    table.focus(item);
    const isAudio = list.selectedFile && isAudioFileName(item.name);
    if (play && isAudio && prefs.get('mediaAutoPlay')) void preview.play(item);
  }

  async function openSelected(): Promise<void> {
    if (list.selectedFile) preview.stop();
    await list.open();
  }

  async function insertSelected(): Promise<void> {
    preview.stop();
    await list.insert();
  }

  table.body.addEventListener('click', (event) => {
    const item = table.itemAt(event.target);
    if (item) select(item);
  });
  table.body.addEventListener('dblclick', () => void openSelected());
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
    const items: MenuItem[] = [{ type: 'cmd', label: isFolder ? 'Open Folder' : 'Open', run: openSelected }];
    if (!isFolder && list.canInsert)
      items.push({ type: 'cmd', label: 'Insert into Multitrack', run: insertSelected });
    if (!isFolder && isAudioFileName(item.name)) {
      items.push({ type: 'sep' }, { type: 'cmd', label: 'Play Preview', run: () => preview.play(item) });
    }
    app.openMenu(items, { x: event.clientX, y: event.clientY });
  });
  table.el.addEventListener('keydown', (event) => {
    const { items, selected, selectedFile: file } = list;
    const last = items.length - 1;
    const index = selected ? items.indexOf(selected) : -1;
    const to = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: last }[event.key];
    if (event.key === 'Backspace' || (event.altKey && event.key === 'ArrowUp')) void folders.openParent();
    else if (event.ctrlKey || event.metaKey || event.altKey) return;
    else if (to !== undefined && last >= 0) select(items[clamp(to, 0, last)]);
    else if (event.key === 'Enter') void openSelected();
    else if (event.key === ' ' && file) preview.toggle(file);
    else return;
    event.preventDefault();
    event.stopPropagation();
  });

  function drawTable(): void {
    const { items, loading, error, folder } = folders;
    audioOnly.setAttribute('aria-pressed', String(prefs.get('mediaAudioOnly')));
    const empty = items.length > 0 ? 'No matching files' : 'This folder is empty';
    table.show(
      list.items,
      !folder ? 'Choose a folder on the left.' : loading ? 'Loading...' : error || empty,
    );
    insert.hidden = !list.canInsert;
    open.disabled = insert.disabled = !list.selectedFile;
  }

  function drawCrumbs(): void {
    up.disabled = folders.atTop;
    refresh.disabled = !folders.folder;
    crumbs.replaceChildren(
      ...folders.crumbs.map(({ name, path }) =>
        buildElement(
          'button',
          {
            type: 'button',
            'aria-current': path === folders.folder ? 'location' : null,
            onclick: () => folders.open(path),
          },
          name,
        ),
      ),
    );
  }

  function drawGate(): void {
    content.hidden = !folders.hasPlaces;
    gate.hidden = folders.hasPlaces;
    if (gate.hidden) return;
    gate.replaceChildren(
      createIcon('cloud', 28),
      buildElement(
        'p',
        ombrixSdk()
          ? 'Sign in to Ombrix to browse your audio files.'
          : 'Ombrix is not available. Check your connection to browse your files.',
      ),
      ...(ombrixSdk() ? [button('Sign In', () => void folders.signIn(), 'button primary')] : []),
      ...(localFoldersSupported
        ? [
            buildElement('p', 'Or browse a folder on this device.'),
            button('Add Folder...', () => void folders.addRoot()),
          ]
        : []),
    );
  }

  function draw(): void {
    drawGate();
    drawCrumbs();
    tree.draw();
    const before = list.selected?.path;
    list.update();
    drawTable();
    if (list.selected && list.selected.path !== before) table.reveal(list.selected);
  }

  folders.on('change', draw);
  folders.on('probed', () => {
    list.update();
    drawTable();
  });
  app.on('file-stored', (path) => {
    if (!path.startsWith(`${folders.folder}/`)) return;
    if (shown) void folders.relist();
    else isStale = true;
  });
  app.on('account', () => {
    if (shown) void folders.start();
  });
  return {
    el,
    show() {
      shown = true;
      if (!folders.started || (folders.items.length === 0 && !folders.loading)) void folders.start();
      else draw();
      if (isStale) void folders.relist();
      isStale = false;
    },
    hide() {
      shown = false;
      preview.pause();
    },
    focus() {
      const item = list.selected ?? list.items[0];
      if (item) table.focus(item);
      else search.focus();
    },
    navigate: (path) => folders.open(path),
    reveal(path) {
      search.value = '';
      return list.reveal(path);
    },
  };
}
