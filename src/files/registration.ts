import type { App } from '../core/app';
import { UserError } from '../core/command';
import type { OpenItem } from '../core/file-service';
import { downloadBlob } from './download';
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
