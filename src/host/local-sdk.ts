import { hostFolder, importsFolder } from '../core/storage-place';
import { chooseFiles } from './choose-files';
import { Database } from './database';
import { exportDownloadsToHost } from './download-interception';
import { FileStore } from './file-store';
import { exportBlob } from './host-export';
import { askHost, receiveFromHost } from './host-requests';
import { KeyStore } from './key-store';
import { nameOf } from './paths';
import type { CloudItem, OmbrixSdk, PickedItem } from './sdk';
import { removeAbandoned } from './staged-data';
import { codedError, texts, userCancelled } from './texts';

declare global {
  /** For the Android host, and for exports whose end matters. */
  var __fabrinSDK: { exportBlob: typeof exportBlob; [part: string]: unknown } | undefined;
  var __fabrinReceive: typeof receiveFromHost;
}

const localUser = { uuid: 'local-device', username: 'local-device', email: '', is_local: true };
const offlineCode = 'OFFLINE_UNAVAILABLE';

/**
 * Makes this device the page's storage: files in a database of the browser, a user who is always signed in,
 * and the Android host, where there is one, for exports and folders.
 */
export function installLocalSdk(): void {
  const app = document.documentElement.dataset.fabrinApp ?? 'quavelle';
  const database = new Database(`ombrix-local-${app}`);
  // Every operation reports it to its caller.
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
        fs.write(savePlace(name), data, { dedupeName: true, overwrite: false }),
      async findSavePlace(name: string) {
        const path = await fs.freePath(savePlace(name));
        return { path, name: nameOf(path) };
      },
      setWindowTitle(title: unknown) {
        document.title = String(title);
      },
      onLaunchedWithItems: ignore,
      onItemsOpened: ignore,
      on: ignore,
      contextMenu: refuse,
      launchApp: refuse,
    },
    net: { fetch: refuse },
    hosting: { create: refuse },
    perms: { request: refuse },
    ai: {},
    workers: {},
    peer: {},
    events: { onLocal: ignore, onPersistent: ignore },
    source_app: { name: app },
    print: () => print(),
    randName: () => crypto.randomUUID(),
  } as OmbrixSdk;
}

/** Nobody is asked for a place: new files have a folder. */
function savePlace(name: string): string {
  return `/local-device/Quavelle/${nameOf(name)}`;
}

/** Up to here, copying a chosen file takes no time that anybody would notice. */
const largestCopyBytes = 256 * 1024 * 1024;

/**
 * Stores what the user chooses, each in a folder of its own, since names may be the same. What is large comes as it is: a
 * copy would take a while, and its room, before anybody has decided to keep it.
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
    const isSmall = file.size <= largestCopyBytes;
    items.push(isSmall ? await fs.write(path, file).catch(() => file) : file);
  }
  return multiple ? items : items[0];
}

async function chooseHostFolder(): Promise<CloudItem> {
  await askHost('chooseFolder');
  return { path: hostFolder, name: texts.hostFolder, isDir: true };
}

async function refuse(): Promise<never> {
  throw codedError(texts.offline, offlineCode);
}
