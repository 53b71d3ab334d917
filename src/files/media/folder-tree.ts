import type { App } from '../../core/app';
import { importsFolder, keepsFilesInBrowser } from '../../core/storage-place';
import { buildElement } from '../../core/ui/element';
import { createIcon, type IconName } from '../../core/ui/icons';
import { activatesRow, keepSpaceForPlayback } from '../../core/ui/list-keys';
import { rowForArrowKey } from '../../core/ui/table/row-selection';
import { isCloudSignedIn, ombrixSdk } from '../sdk';
import { localFolderRootPath, localFoldersSupported } from './local-folders';
import type { MediaFolders } from './media-folders';

const indent = 12;

/** The tree of storage locations and their folders. */
export function createFolderTree(app: App, folders: MediaFolders) {
  const el = buildElement('div.folder-tree', { role: 'tree', 'aria-label': 'Folders' });
  /** The path or action of the row that has the keyboard focus. */
  let focused: string | null = null;
  /** The folder that the tree was last scrolled to. */
  let revealedFolder = '';
  const rows = () => [...el.querySelectorAll<HTMLElement>('[role="treeitem"]')];

  function buildNode(path: string, name: string, icon: IconName, level = 0): HTMLElement[] {
    const node = folders.nodes.get(path);
    const root = folders.rootOf(path);
    const needsPermission = level === 0 && root && folders.permissions.get(root.id) !== 'granted';
    const isExpandable =
      !needsPermission && (!node?.children || node.children.length > 0) && path !== importsFolder;
    const row = buildElement(
      'div.folder',
      {
        role: 'treeitem',
        'aria-level': level + 1,
        'aria-selected': String(path === folders.folder),
        'aria-expanded': isExpandable ? String(Boolean(node?.expanded)) : null,
        title: needsPermission ? 'Click to allow access' : name,
        style: { paddingInlineStart: `${4 + level * indent}px` },
        dataset: { path },
      },
      buildElement(
        'span.arrow',
        isExpandable && createIcon(node?.expanded ? 'chevron-down' : 'chevron-right', 12),
      ),
      createIcon(needsPermission ? 'lock' : icon, 14),
      buildElement('span.name', name),
    );
    const children = (isExpandable && node?.expanded && node.children) || [];
    return [
      row,
      ...children.flatMap((child) =>
        buildNode(child, child.slice(child.lastIndexOf('/') + 1), 'folder', level + 1),
      ),
    ];
  }

  const buildAction = (action: 'signIn' | 'addRoot', label: string, icon: IconName) =>
    buildElement(
      'div.folder.action',
      { role: 'treeitem', dataset: { action } },
      buildElement('span.arrow'),
      createIcon(icon, 14),
      buildElement('span.name', label),
    );
  const heading = (text: string) => buildElement('div.heading', { role: 'presentation' }, text);

  function draw(): void {
    const hadFocus = el.contains(document.activeElement);
    const { home, roots } = folders;
    el.replaceChildren(
      ...(ombrixSdk() ? [heading(keepsFilesInBrowser() ? 'This Browser' : 'Ombrix')] : []),
      ...(home ? buildNode(home, 'Home', keepsFilesInBrowser() ? 'folder' : 'cloud') : []),
      ...(home && ombrixSdk()?.fs.discard ? buildNode(importsFolder, 'Imports', 'download') : []),
      ...(ombrixSdk() && !isCloudSignedIn() ? [buildAction('signIn', 'Sign in to browse', 'log-in')] : []),
      ...(roots.length > 0 || localFoldersSupported ? [heading('This Device')] : []),
      ...roots.flatMap(({ id, name }) => buildNode(localFolderRootPath(id), name, 'hard-drive')),
      ...(localFoldersSupported ? [buildAction('addRoot', 'Add Folder...', 'folder-plus')] : []),
    );
    const all = rows();
    const tabStop =
      all.find(({ dataset }) => (dataset.path ?? dataset.action) === focused) ??
      all.find(({ dataset }) => dataset.path === folders.folder) ??
      all[0];
    for (const row of all) row.tabIndex = row === tabStop ? 0 : -1;
    if (hadFocus) tabStop?.focus({ preventScroll: true });
    const current = all.find(({ dataset }) => dataset.path === folders.folder);
    if (current && folders.folder !== revealedFolder) {
      revealedFolder = folders.folder;
      current.scrollIntoView({ block: 'nearest' });
    }
  }

  function activate(row: HTMLElement): void {
    const { path, action } = row.dataset;
    if (path) void folders.open(path);
    else void folders[action as 'signIn' | 'addRoot']();
  }

  function moveTo(row: HTMLElement | undefined): void {
    if (!row) return;
    focused = row.dataset.path ?? row.dataset.action!;
    for (const other of rows()) other.tabIndex = other === row ? 0 : -1;
    row.focus();
  }

  el.addEventListener('click', (event) => {
    const target = event.target as Element;
    const row = target.closest<HTMLElement>('[role="treeitem"]');
    if (!row) return;
    moveTo(row);
    if (row.ariaExpanded && target.closest('.arrow')) void folders.toggle(row.dataset.path!);
    else activate(row);
  });
  keepSpaceForPlayback(el);
  el.addEventListener('keydown', (event) => {
    const all = rows();
    const index = all.indexOf(event.target as HTMLElement);
    if (index < 0 || event.altKey || event.ctrlKey || event.metaKey) return;
    const row = all[index];
    const level = Number(row.ariaLevel);
    const { path } = row.dataset;
    switch (event.key) {
      case 'ArrowDown':
      case 'ArrowUp':
        moveTo(rowForArrowKey(event.key, all, row));
        break;
      case 'ArrowRight':
        if (row.ariaExpanded === 'false') void folders.toggle(path!);
        else moveTo(all[index + 1]);
        break;
      case 'ArrowLeft':
        if (row.ariaExpanded === 'true' && level > 1) void folders.toggle(path!);
        else moveTo(all.slice(0, index).findLast((other) => Number(other.ariaLevel) < level));
        break;
      case 'Enter':
      case ' ':
        if (!activatesRow(el, event)) return;
        activate(row);
        break;
      default:
        return;
    }
    event.preventDefault();
    event.stopPropagation();
  });
  el.addEventListener('contextmenu', (event) => {
    const path = (event.target as Element).closest<HTMLElement>('[data-path]')?.dataset.path;
    const root = path && folders.rootOf(path);
    if (!root || path !== localFolderRootPath(root.id)) return;
    event.preventDefault();
    event.stopPropagation();
    const run = () => folders.removeRoot(root);
    app.openMenu([{ type: 'cmd', label: 'Remove from List', run }], { x: event.clientX, y: event.clientY });
  });
  return { el, draw };
}
