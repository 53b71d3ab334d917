import type { App } from '../../core/app';
import { failureText } from '../../core/failure-text';
import { displayPath, keepsFilesInBrowser } from '../../core/storage-place';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { buildSelect } from '../../core/ui/form';
import { createIcon } from '../../core/ui/icons';
import { texts } from '../../host/texts';
import {
  appFolder,
  appFolderName,
  ensureSignedIn,
  isCloudSignedIn,
  ombrixSdk,
  pickCloudFolder,
} from '../sdk';
import type { ExportMode } from './export-defaults';

/** The destination of a file: a folder in the storage, or a download. */
export type ExportLocation =
  { readonly type: 'ombrix'; readonly dir: string | null } | { readonly type: 'download' };

/** The key of the setting with the last choice. */
const locationSetting = (mode: ExportMode) => (mode === 'saveAs' ? 'saveLocation' : 'exportLocation');

/**
 * The controls for the location and, in the storage, the folder. `onError` gets an error message, or an empty text to
 * clear it.
 */
export function buildLocationField(app: App, mode: ExportMode, onError: (message: string) => void) {
  const hasStorage = ombrixSdk() !== null;
  const last = app.prefs.get(locationSetting(mode)) || firstLocation(mode);
  const download = mode === 'download' || !hasStorage || last === 'download';
  const select = buildSelect(
    [
      ['ombrix', hasStorage ? storageLabel() : texts.storageMissing],
      ['download', 'This device (download)'],
    ],
    download ? 'download' : 'ombrix',
  );
  select.options[0].disabled = !hasStorage;
  const folder = buildFolderLine(app.prefs.get('exportFolder') || null, onError);
  const update = () => {
    folder.el.hidden = select.value !== 'ombrix';
  };
  select.addEventListener('input', update);
  update();
  return {
    controls: [select, folder.el] as const,
    get value(): ExportLocation {
      return select.value === 'ombrix' ? { type: 'ombrix', dir: folder.path } : { type: 'download' };
    },
  };
}

/**
 * Only files in the storage can be overwritten by Save. Other exports are meant for use elsewhere, and files in this
 * browser's storage can only leave it by a download.
 */
function firstLocation(mode: ExportMode): ExportLocation['type'] {
  return mode !== 'saveAs' && keepsFilesInBrowser() && !globalThis.FabrinHost ? 'download' : 'ombrix';
}

export function rememberLocation({ prefs }: App, mode: ExportMode, location: ExportLocation): void {
  if (mode !== 'download') prefs.set(locationSetting(mode), location.type);
  if (location.type === 'ombrix' && location.dir) prefs.set('exportFolder', location.dir);
}

/** The name of the storage in a select of locations. */
export function storageLabel(): string {
  return keepsFilesInBrowser() ? texts.storage : 'Ombrix folder';
}

/** A folder in the storage and, if the host supports it, a button to choose another. Null: the program's own folder. */
export function buildFolderLine(chosen: string | null, onError: (message: string) => void) {
  const text = buildElement('span');
  let path = chosen;
  const show = (shown = path) => {
    text.title = shown ?? `~/${appFolderName}`;
    text.textContent = displayPath(text.title);
  };
  const browse = async () => {
    onError('');
    try {
      if (!(await ensureSignedIn())) return;
      path = (await pickCloudFolder())?.path ?? path;
      show();
    } catch (error) {
      onError(failureText(error, 'The folder could not be chosen.'));
    }
  };
  const el = buildElement(
    'div.export-folder',
    createIcon('folder'),
    // Without the note, people look for the file in vain when they want to send it or play it elsewhere.
    buildElement(
      'span',
      text,
      keepsFilesInBrowser() && !globalThis.FabrinHost && ' (only Quavelle can open it)',
    ),
    // Only the Android app has a folder picker.
    globalThis.FabrinHost && buildButton('Browse...', browse),
  );
  show();
  if (!path && isCloudSignedIn()) void appFolder().then((own) => path ?? show(own));
  return {
    el,
    /** Null: the program's own folder. */
    get path(): string | null {
      return path;
    },
  };
}
