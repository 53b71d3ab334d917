import type { App } from '../../core/app';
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

/** Where a file goes: to a folder of the storage, or to the user as a download. */
export type ExportLocation =
  { readonly type: 'ombrix'; readonly dir: string | null } | { readonly type: 'download' };

/** The choice of a location and, for the storage, of a folder. `onError` gets what went wrong, or nothing. */
export function buildLocationField(app: App, onlyDownload: boolean, onError: (message: string) => void) {
  const hasStorage = ombrixSdk() !== null;
  const download = onlyDownload || !hasStorage || app.prefs.get('exportLocation') === 'download';
  const select = buildSelect(
    [
      ['ombrix', hasStorage ? texts.storage : texts.storageMissing],
      ['download', 'This device (download)'],
    ],
    download ? 'download' : 'ombrix',
  );
  select.options[0].disabled = !hasStorage;
  const path = buildElement('span');
  let folder = app.prefs.get('exportFolder') || null;
  const update = () => {
    folderLine.hidden = select.value !== 'ombrix';
    path.textContent = path.title = folder ?? `~/${appFolderName}`;
  };
  const browse = async () => {
    onError('');
    try {
      if (!(await ensureSignedIn())) return;
      folder = (await pickCloudFolder())?.path ?? folder;
      update();
    } catch (error) {
      onError((error as Error).message || 'The folder could not be chosen.');
    }
  };
  const folderLine = buildElement(
    'div.export-folder',
    createIcon('folder'),
    path,
    // Only the Android app lets the user choose a folder.
    globalThis.FabrinHost && buildElement('button.button', { type: 'button', onclick: browse }, 'Browse...'),
  );
  select.addEventListener('input', update);
  update();
  if (!folder && isCloudSignedIn()) {
    appFolder().then((own) => {
      folder ??= own;
      update();
    });
  }
  return {
    controls: [select, folderLine] as const,
    get value(): ExportLocation {
      return select.value === 'ombrix' ? { type: 'ombrix', dir: folder } : { type: 'download' };
    },
  };
}
