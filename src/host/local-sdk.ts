import { hostFolder, importsFolder } from '../core/storage-place';
import { chooseFiles } from './choose-files';
import { Database } from './database';
import { exportDownloadsToHost } from './download-interception';
import { FileStore } from './file-store';
import { exportBlob } from './host-export';
import { callHost, receiveFromHost } from './host-requests';
import { KeyStore } from './key-store';
import { nameOf } from './paths';
import type { CloudItem, OmbrixSdk, PickedItem } from './sdk';
import { removeAbandoned } from './staged-data';
import { codedError, texts, userCancelled } from './texts';

declare global {
  /** For the Android host, and for exports that have to wait until the file is stored. */
  var __fabrinSDK: { exportBlob: typeof exportBlob; [part: string]: unknown } | undefined;
  var __fabrinReceive: typeof receiveFromHost;
}

const localUser = { uuid: 'local-device', username: 'local-device', email: '', is_local: true };
const offlineCode = 'OFFLINE_UNAVAILABLE';

/**
 * Provides the storage interface on this device: files in the browser's database, a local user who is always signed in,
 * and exports to the Android host, if there is one.
 */
export function installLocalSdk(): void {
  const app = document.documentElement.dataset.fabrinApp ?? 'quavelle';
  const database = new Database(`ombrix-local-${app}`);
  // Prevents an unhandled rejection: each operation reports the error to its caller.
  database.ready.catch(() => {});
  const files = new FileStore(database, exportBlob);
  const whenCleared = (handler: () => void) => {
    database.onCleared = handler;
  };
  const fs = { ...files, move: files.rename, remove: files.delete, whenCleared };
  removeAbandoned(database).catch(() => {});
  const kv = { ...new KeyStore(database) };
  globalThis.ombrix = buildSdk(app, fs, kv);
  globalThis.__fabrinSDK = { fs, kv, exportBlob, app, ready: database.ready };
  globalThis.__fabrinReceive = receiveFromHost;
  addEventListener('unhandledrejection', (event) => {
    if (event.reason?.code !== offlineCode) return;
    event.preventDefault();
    console.warn(event.reason.message);
  });
  if (!globalThis.FabrinHost) return;
  globalThis.FabrinHost.onmessage = ({ data }) => receiveFromHost(data as string);
  exportDownloadsToHost();
}

function buildSdk(app: string, fs: Pick<FileStore, keyof FileStore>, kv: object): OmbrixSdk {
  const ignore = () => {};
  return {
    isInBrowser: true,
    env: 'app',
    auth: {
      isSignedIn: () => true,
      getUser: async () => localUser,
      signIn: async () => localUser,
      signOut: async () => {},
      getProfilePicture: async () => null,
    },
    fs,
    kv,
    ui: {
      showOpenFilePicker: (options) => pickFiles(fs, options),
      showDirectoryPicker: chooseHostFolder,
      showSaveFilePicker: (data: Blob, name = 'Project') =>
        fs.write(defaultSavePath(name), data, { dedupeName: true, overwrite: false }),
      async findSavePlace(name: string) {
        const path = await fs.freePath(defaultSavePath(name));
        return { path, name: nameOf(path) };
      },
      setWindowTitle(title: unknown) {
        document.title = String(title);
      },
      onLaunchedWithItems: ignore,
      onItemsOpened: ignore,
      on: ignore,
      contextMenu: rejectOffline,
      launchApp: rejectOffline,
    },
    net: { fetch: rejectOffline },
    hosting: { create: rejectOffline },
    perms: { request: rejectOffline },
    ai: {},
    workers: {},
    peer: {},
    events: { onLocal: ignore, onPersistent: ignore },
    source_app: { name: app },
    print: () => print(),
    randName: () => crypto.randomUUID(),
  } as OmbrixSdk;
}

/** New files are saved to a fixed folder, without a dialog. */
function defaultSavePath(name: string): string {
  return `/local-device/Quavelle/${nameOf(name)}`;
}

/** Larger files aren't copied when they are opened, since that would take noticeable time. */
const maxCopyBytes = 256 * 1024 * 1024;

/**
 * Opens the file picker and copies the chosen files to the storage, each to a folder of its own, since their names may
 * be equal. Large files are returned as they are: copying them would cost time and storage before the user decides to
 * keep them.
 */
async function pickFiles(
  fs: Pick<FileStore, 'write'>,
  { accept, multiple }: { accept?: string | string[]; multiple?: boolean } = {},
): Promise<PickedItem | PickedItem[]> {
  const chosen = await chooseFiles({ accept: [accept ?? []].flat().join(','), multiple: multiple === true });
  if (chosen.length === 0) throw userCancelled();
  const items: PickedItem[] = [];
  for (const file of chosen) {
    const name = file.name.replace(/[\\/]/g, '_');
    const path = `${importsFolder}/${crypto.randomUUID()}/${name}`;
    const isSmall = file.size <= maxCopyBytes;
    items.push(isSmall ? await fs.write(path, file).catch(() => file) : file);
  }
  return multiple ? items : items[0];
}

async function chooseHostFolder(): Promise<CloudItem> {
  await callHost('chooseFolder');
  return { path: hostFolder, name: texts.hostFolder, isDir: true };
}

async function rejectOffline(): Promise<never> {
  throw codedError(texts.offline, offlineCode);
}
