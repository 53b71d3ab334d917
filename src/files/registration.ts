import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { OpenItem } from '../core/file-service';
import { submenus } from '../core/submenus';
import { createAccountButton } from './account-button';
import { registerAutosave } from './autosave/registration';
import { downloadBlob } from './download';
import { audioFileAccept } from './formats/file-types';
import { writeWav } from './formats/wav-file';
import { registerMedia } from './media/registration';
import { type OpenableItem, openFromPicker, openItems } from './open';
import { openCommands } from './open-commands';
import { watchClearedStorage } from './persistent-storage';
import { pickLocalFiles } from './pick-files';
import { recentCommands, recentMenuItems } from './recent-menu';
import { watchReplacedFiles } from './replaced-files';
import { saveCommands } from './save-commands';
import { isCloudSignedIn, pickCloudFiles } from './sdk';
import { sessionMediaCommands } from './session-media';
import { storedFileCommands } from './stored-file-commands';
import { hookWindowClose } from './window-close';

/** Registers opening and saving, which the other rooms use through `app.files`. */
export function registerFiles(app: App): void {
  app.files = {
    audioFileAccept,
    openItems: (items: readonly OpenItem[], options) =>
      openItems(app, items as readonly OpenableItem[], options),
    openFromPicker: () => openFromPicker(app),
    pickLocalFiles,
    pickCloudFiles,
    isCloudSignedIn,
    saveDocument: async (document, options) =>
      (await import('./save')).saveDocument(app, document as AudioDocument, options),
    decodeAudioFile: async (bytes, name) => (await import('./decode-file')).decodeAudioFile(bytes, name),
    encodeWav: (channels, sampleRate) => writeWav({ channels, sampleRate, bitDepth: 32 }),
    downloadBlob,
  };
  app.createAccountButton = () => createAccountButton(app);
  submenus.recentMenuItems = recentMenuItems;
  app.commands.register([
    ...openCommands,
    ...recentCommands,
    ...saveCommands,
    ...sessionMediaCommands,
    ...storedFileCommands,
  ]);
  registerMedia(app);
  hookWindowClose(app);
  watchReplacedFiles(app);
  watchClearedStorage(app);
  registerAutosave(app);
}
