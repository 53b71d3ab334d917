/** A stored file or folder, as the storage reports it. */
export interface CloudItem {
  readonly name: string;
  readonly path: string;
  readonly uid?: string;
  /** In place of `uid` on some results. */
  readonly id?: string;
  readonly size?: number;
  /** Grows with every write: a stamp to tell versions apart. */
  readonly modified?: number | string;
  readonly created?: number | string;
  readonly is_dir?: boolean;
  /** In place of `is_dir` on some results. */
  readonly isDir?: boolean;
  read?(): Promise<Blob>;
}

/** What an open picker answers: a stored item, or a file of the device that was not stored. */
export type PickedItem = CloudItem | File;

export interface CloudUser {
  readonly username?: string;
  readonly [detail: string]: unknown;
}

export interface ReadOptions {
  offset?: number;
  byte_count?: number;
}

/** What a file will hold. The storage has it already, and `writeAll` takes it in place of the data. */
export interface StagedData {
  readonly name: string;
  readonly size: number;
  read(): Promise<Blob>;
  /** For a file that does not come after all. */
  discard(): Promise<unknown>;
}

/** One of several files that are written together. */
export interface FileToWrite {
  readonly path: string;
  readonly data: unknown;
  readonly options?: WriteOptions;
}

export interface WriteOptions {
  overwrite?: boolean;
  /** The latest version that may be replaced. A newer one stays, as all do without `overwrite`. */
  replaces?: number;
  /** Takes the next free name with a number where the name is taken. */
  dedupeName?: boolean;
  createMissingParents?: boolean;
  /** Calls off what has not begun to be written, such as a file that is on its way to the Android host. */
  signal?: AbortSignal;
}

/**
 * The storage interface: the one global object through which the program reaches files, sign-in and the
 * pickers that go with them. This build provides it on the device itself.
 */
export interface OmbrixSdk {
  /** The files stay in this browser. */
  readonly isInBrowser?: boolean;
  readonly env?: string;
  readonly auth: {
    isSignedIn(): boolean;
    signIn(): Promise<unknown>;
    signOut(): Promise<unknown>;
    getUser(): Promise<CloudUser | null>;
    getProfilePicture?(): Promise<string | null>;
  };
  readonly ui: {
    showOpenFilePicker?(options: { multiple?: boolean; accept?: string }): Promise<PickedItem | PickedItem[]>;
    showSaveFilePicker?(data: Blob, name: string): Promise<CloudItem | null>;
    /** Where the save picker would put a file of that name. Only storages that ask nobody can tell. */
    findSavePlace?(name: string): Promise<Pick<CloudItem, 'name' | 'path'>>;
    showDirectoryPicker?(options: { multiple?: boolean }): Promise<CloudItem | CloudItem[]>;
    onLaunchedWithItems?(handler: (items: CloudItem[]) => void): void;
    onWindowClose?(handler: () => Promise<void>): void;
  };
  readonly fs: {
    read(path: string, options?: ReadOptions): Promise<Blob>;
    write(path: string, data: unknown, options?: WriteOptions): Promise<CloudItem>;
    /** Writes files of which all are there afterwards or, whatever ends the page, none. */
    writeAll?(files: readonly FileToWrite[]): Promise<CloudItem[]>;
    /** Stores what one of several files will hold, so that they do not all wait for the last one. */
    stage?(data: Blob): Promise<StagedData>;
    readdir(path: string): Promise<CloudItem[]>;
    stat(path: string): Promise<CloudItem>;
    getReadURL(path: string, lifetime?: string): Promise<string>;
    /** Asks the user first, and only about the first path. The others are deleted together with it. */
    delete?(path: string, ...others: string[]): Promise<unknown>;
    /** Removes a copy that the storage made of its own accord, without asking. Storages without such copies have none. */
    discard?(path: string): Promise<unknown>;
    /** Has the handler called when the browser has cleared all files while the page was open. */
    whenCleared?(handler: () => void): void;
  };
  /** Services that only some storages come with. */
  readonly ai?: {
    /** Answers with something that has the address of a sound file. */
    txt2speech?(text: string, options: Readonly<Record<string, string>>): Promise<unknown>;
  };
  exit?(): void;
}

declare global {
  var ombrix: OmbrixSdk | undefined;
}
