import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { normalizeForSearch } from '../core/file-names';
import type { Prefs } from '../core/prefs';
import { isRecord } from '../core/setting-validators';
import { type Sort, sortBy } from '../core/ui/table/sorting';
import { bitDepthText, channelsText } from './audio-facts';

export interface FileColumn {
  readonly id: string;
  readonly label: string;
  readonly width?: string;
  text(document: AppDocument, app: App): string;
  /** The sort key. */
  key(document: AppDocument): string | number;
}

/** The Files panel's columns in display order. All but the name can be hidden. */
export const fileListColumns = [
  {
    id: 'name',
    label: 'Name',
    text: ({ name }) => name,
    key: ({ name }) => name.toLowerCase(),
  },
  {
    id: 'status',
    label: 'Status',
    width: 'var(--status-width)',
    text: ({ dirty }) => (dirty ? 'Modified' : ''),
    key: ({ dirty }) => Number(dirty),
  },
  {
    id: 'duration',
    label: 'Duration',
    width: 'var(--time-width)',
    text: ({ length, sampleRate }, app) => app.formatLength(length, sampleRate),
    key: ({ length, sampleRate }) => length / sampleRate,
  },
  {
    id: 'rate',
    label: 'Sample Rate',
    width: '92px',
    text: ({ sampleRate }) => `${sampleRate} Hz`,
    key: ({ sampleRate }) => sampleRate,
  },
  {
    id: 'channels',
    label: 'Channels',
    width: '80px',
    text: ({ facts }) => channelsText(facts.channels),
    key: ({ facts }) => facts.channels,
  },
  {
    id: 'bits',
    label: 'Bit Depth',
    width: '80px',
    text: ({ facts }) => bitDepthText(facts.bitDepth),
    key: ({ facts }) => facts.bitDepth,
  },
  {
    id: 'format',
    label: 'Format',
    width: '68px',
    text: ({ facts }) => facts.format,
    // "~" sorts documents without an audio format behind all others.
    key: ({ facts }) => (facts.size === undefined ? '~' : '') + facts.format.toLowerCase(),
  },
] as const satisfies readonly FileColumn[];

export type FileColumnId = (typeof fileListColumns)[number]['id'];

/** Returns the documents whose name contains the query, sorted by a column or in the order of opening. */
export function filterFileList(
  documents: readonly AppDocument[],
  query: string,
  sort: Sort<FileColumnId> | null,
): AppDocument[] {
  const normalizedQuery = normalizeForSearch(query.trim());
  const found = documents.filter(({ name }) => normalizeForSearch(name).includes(normalizedQuery));
  const column = fileListColumns.find(({ id }) => id === sort?.col);
  return column ? sortBy(found, column.key, sort!.dir) : found;
}

export function readFileSort(prefs: Prefs): Sort<FileColumnId> | null {
  const stored = prefs.get('filesSort');
  const column = isRecord(stored) && fileListColumns.find(({ id }) => id === stored.col);
  return column ? { col: column.id, dir: (stored as { dir?: unknown }).dir === -1 ? -1 : 1 } : null;
}

export function readHiddenFileColumns(prefs: Prefs): Set<string> {
  const hidden = new Set(prefs.get('filesHiddenColumns'));
  hidden.delete('name');
  return hidden;
}
