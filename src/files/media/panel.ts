import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { stopTypingKeys } from '../../core/ui/text-keys';
import { ombrixSdk } from '../sdk';
import { createFileTable } from './file-table';
import { createFolderTree } from './folder-tree';
import { localFoldersSupported } from './local-folders';
import { MediaFolders } from './media-folders';
import { MediaListing } from './media-listing';
import { MediaPreview } from './media-preview';
import './panel.css';

export interface MediaBrowserPane extends PanelInstance {
  navigate(path: string): Promise<void>;
  /** Shows a stored file in its folder. */
  reveal(path: string): Promise<void>;
}

/** The Media Browser, which browses the storage and folders of the device, and previews files. */
export function createMediaBrowserPane(app: App): MediaBrowserPane {
  const { prefs } = app;
  const folders = new MediaFolders(app);
  const list = new MediaListing(app, folders);
  let shown = false;
  /** Whether files were stored while the panel was hidden. */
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
      drawList();
    },
    onkeydown: stopTypingKeys,
  });
  const audioOnly = buildIconButton('file-audio', 'Show only audio files', {
    onclick: () => prefs.toggle('mediaAudioOnly'),
  });
  const tree = createFolderTree(app, folders);
  const table = createFileTable(app, folders, list, preview, {
    onSelect: drawList,
    open: openSelected,
    insert: insertSelected,
  });
  const button = (label: string, onclick: () => void, className = 'button') =>
    buildElement('button', { class: className, type: 'button', onclick }, label);
  const open = button('Open', openSelected, 'button primary');
  const insert = button('Insert into Multitrack', insertSelected);
  const gate = buildElement('div.empty-state.media-gate');
  const content = buildElement(
    'div.media-content',
    buildElement('div.toolbar', up, refresh, add, crumbs, search, audioOnly),
    buildElement('div.media-parts', tree.el, table.el),
    buildElement('div.media-footer', preview.el, buildElement('div.field', open, insert)),
  );
  const el = buildElement('div.media-browser', content, gate);

  async function openSelected(): Promise<void> {
    if (list.selectedFile) preview.stop();
    await list.open();
  }

  async function insertSelected(): Promise<void> {
    preview.stop();
    await list.insert();
  }

  function updateList(): void {
    list.update();
    drawList();
  }

  function drawList(): void {
    audioOnly.setAttribute('aria-pressed', String(prefs.get('mediaAudioOnly')));
    table.draw();
    insert.hidden = !list.canInsert;
    open.disabled = insert.disabled = !list.selectedFile;
  }

  function drawCrumbs(): void {
    up.disabled = folders.isAtTop;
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
    content.hidden = !folders.hasLocations;
    gate.hidden = folders.hasLocations;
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
    drawList();
    if (list.selected?.path !== before) table.reveal();
  }

  folders.on('change', draw);
  folders.on('probed', updateList);
  app.on('prefs', (key) => {
    if (key === 'mediaAudioOnly') updateList();
  });
  app.on('stored-file-change', (path) => {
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
      if (!table.focus()) search.focus();
    },
    navigate: (path) => folders.open(path),
    reveal(path) {
      search.value = '';
      return list.reveal(path);
    },
  };
}
