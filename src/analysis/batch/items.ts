import type { AudioDocument } from '../../audio/audio-document';
import type { CloudItem } from '../../host/sdk';

/** The audio of a row. */
export type BatchSource =
  | { readonly type: 'doc'; readonly doc: AudioDocument }
  /** A range of an open file, with its own name. */
  | {
      readonly type: 'range';
      readonly doc: AudioDocument;
      readonly start: number;
      readonly end: number;
      readonly name: string;
    }
  /** A stored file. Items from a picker or the Media Browser may have a `read` method. */
  | { readonly type: 'ombrix'; readonly path: string; readonly item?: Partial<CloudItem> }
  | { readonly type: 'local'; readonly file: File };

export const batchStatusLabels = {
  ready: 'Ready',
  waiting: 'Waiting',
  running: 'Processing',
  done: 'Done',
  error: 'Failed',
  cancelled: 'Cancelled',
  skipped: 'Skipped',
} as const;

export type BatchStatus = keyof typeof batchStatusLabels;

/** A row of a batch. Immutable. */
export interface BatchItem {
  readonly id: string;
  readonly name: string;
  readonly source: BatchSource;
  readonly status: BatchStatus;
  /** From 0 to 1. */
  readonly progress: number;
  /** Shown after the status. */
  readonly message: string;
  /** The planned name of the exported file and, once it is written, the actual one. */
  readonly output: string;
}

/** The properties of an item before a run. */
const unprocessed = { status: 'ready', progress: 0, message: '', output: '' } as const;

let itemCount = 0;

/** Identifies a source. The list has each key only once. */
export function batchSourceKey(source: BatchSource): string {
  switch (source.type) {
    case 'doc':
      return `doc:${source.doc.id}`;
    case 'range':
      return `range:${source.doc.id}:${source.start}:${source.end}`;
    case 'ombrix':
      return `ombrix:${source.path}`;
    case 'local':
      return `local:${source.file.name}:${source.file.size}:${source.file.lastModified || 0}`;
  }
}

export function createBatchItem(source: BatchSource, name = sourceName(source)): BatchItem {
  return { id: `b${++itemCount}`, name: name || 'Untitled', source, ...unprocessed };
}

/** Adds an item for each source that is not listed yet. Also returns their number. */
export function addBatchItems(
  items: readonly BatchItem[],
  sources: readonly BatchSource[],
): { items: readonly BatchItem[]; added: number } {
  const known = new Set(items.map(({ source }) => batchSourceKey(source)));
  const newSources = sources.filter((source) => {
    const key = batchSourceKey(source);
    return !known.has(key) && known.add(key);
  });
  return {
    items: [...items, ...newSources.map((source) => createBatchItem(source))],
    added: newSources.length,
  };
}

export function removeBatchItems(items: readonly BatchItem[], ids: Iterable<string>): readonly BatchItem[] {
  const removed = new Set(ids);
  return items.filter(({ id }) => !removed.has(id));
}

/** Resets the items for another run. */
export function resetBatchItems(items: readonly BatchItem[]): readonly BatchItem[] {
  return items.map((item) => (item.status === 'running' ? item : { ...item, ...unprocessed }));
}

function sourceName(source: BatchSource): string {
  switch (source.type) {
    case 'doc':
      return source.doc.name;
    case 'range':
      return source.name || source.doc.name;
    case 'ombrix':
      return source.path.slice(source.path.lastIndexOf('/') + 1);
    case 'local':
      return source.file.name;
  }
}
