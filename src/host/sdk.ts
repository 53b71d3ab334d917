/** The properties of a stored file or folder. */
export interface CloudItem {
  readonly name: string;
  readonly path: string;
  readonly uid?: string;
  /** In place of `uid` on some results. */
  readonly id?: string;
  readonly size?: number;
  /** Increases with every write, to distinguish versions. */
  readonly modified?: number | string;
  readonly created?: number | string;
  readonly is_dir?: boolean;
  /** In place of `is_dir` on some results. */
  readonly isDir?: boolean;
  read?(): Promise<Blob>;
}

/** The result of the file picker: a stored item, or a local file that was not copied. */
export type PickedItem = CloudItem | File;

export interface CloudUser {
  readonly username?: string;
  readonly [detail: string]: unknown;
}

export interface ReadOptions {
  offset?: number;
  byte_count?: number;
}

/** Data that is already in the storage, for a file that `writeAll` creates later. */
export interface StagedData {
  readonly name: string;
  readonly size: number;
  read(): Promise<Blob>;
  /** Deletes the data, if no file is created. */
  discard(): Promise<unknown>;
}

/** A file for `writeAll`. */
export interface FileToWrite {
  readonly path: string;
  readonly data: unknown;
  readonly options?: WriteOptions;
}

export interface WriteOptions {
  overwrite?: boolean;
  /**
   * The latest version that may be replaced, as a value of `modified`. Newer files are kept, as all are if `overwrite`
   * is false.
   */
  replaces?: number;
  /** If the name exists, uses the next free one with a number. */
  dedupeName?: boolean;
  createMissingParents?: boolean;
  /** Cancels the write before it begins, such as while the data is sent to the Android host. */
  signal?: AbortSignal;
}

/**
 * The storage interface: a global object that provides files, sign-in and pickers. This build implements it on the
 * device.
 */
export interface OmbrixSdk {
  /** Whether the files are stored in this browser. */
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
    /** The path that the save picker would use for a name. Only for storages without a dialog. */
    findSavePlace?(name: string): Promise<Pick<CloudItem, 'name' | 'path'>>;
    showDirectoryPicker?(options: { multiple?: boolean }): Promise<CloudItem | CloudItem[]>;
    onLaunchedWithItems?(handler: (items: CloudItem[]) => void): void;
    onWindowClose?(handler: () => Promise<void>): void;
  };
  readonly fs: {
    read(path: string, options?: ReadOptions): Promise<Blob>;
    write(path: string, data: unknown, options?: WriteOptions): Promise<CloudItem>;
    /** Writes several files atomically: all or none, even if the page ends. */
    writeAll?(files: readonly FileToWrite[]): Promise<CloudItem[]>;
    /**
     * Stores the data of a file for `writeAll`, so that files can be stored one by one while others are still being
     * created.
     */
    stage?(data: Blob): Promise<StagedData>;
    readdir(path: string): Promise<CloudItem[]>;
    stat(path: string): Promise<CloudItem>;
    getReadURL(path: string, lifetime?: string): Promise<string>;
    /** Asks for confirmation, which only names the first path. The others are deleted together with it. */
    delete?(path: string, ...others: string[]): Promise<unknown>;
    /** Deletes an automatic copy without confirmation. Undefined if the storage creates no such copies. */
    discard?(path: string): Promise<unknown>;
    /** Sets a handler for when the browser has cleared all files while the page was open. */
    whenCleared?(handler: () => void): void;
  };
  /** Services that only some storages offer. */
  readonly ai?: {
    /** Resolves to an object with the URL of an audio file. */
    txt2speech?(text: string, options: Readonly<Record<string, string>>): Promise<unknown>;
  };
  exit?(): void;
}

declare global {
  var ombrix: OmbrixSdk | undefined;
}
