import type { App } from '../core/app';
import { UserError } from '../core/command';
import type { OpenItem } from '../core/file-service';
import { decodeAudioFile } from './formats/decode';
import { audioFileAccept } from './formats/file-types';
import { type OpenableItem, openFromPicker, openItems } from './open';
import { pickLocalFiles } from './pick-files';
import { isCloudSignedIn, pickCloudFiles } from './sdk';

/** Attaches opening and saving, which the other rooms reach through `app.files`. */
export function registerFiles(app: App): void {
  app.files = {
    audioFileAccept,
    openItems: (items: readonly OpenItem[], options) =>
      openItems(app, items as readonly OpenableItem[], options),
    openFromPicker: () => openFromPicker(app),
    pickLocalFiles,
    pickCloudFiles,
    isCloudSignedIn,
    saveDocument: () => Promise.reject(new UserError('Saving is not built yet.')),
    decodeAudioFile,
    downloadBlob,
  };
}

/** Offers the data as a download. Its address is released once the browser has surely taken it. */
function downloadBlob(data: Blob, name: string): void {
  const url = URL.createObjectURL(data);
  const link = document.createElement('a');
  link.href = url;
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), 30000);
}
