import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { type Marker, markerEnd } from '../core/documents/markers';
import { buildElement } from '../core/ui/element';
import { createIcon } from '../core/ui/icons';
import { buildLongName } from '../core/ui/long-name';
import type { FileColumn } from './file-list';

/** A row of the Files panel: a document or, below it, one of its markers. */
export interface FileRow {
  readonly document: AppDocument;
  readonly marker?: Marker;
}

export interface DocumentRowProps {
  expanded: boolean;
  /** Whether the Tab key reaches the row. */
  inTabOrder: boolean;
  revealed: boolean;
}

export function fileRowKey({ document, marker }: FileRow): string {
  return marker ? `${document.id} ${marker.id}` : document.id;
}

export function createDocumentRow(
  app: App,
  document: AppDocument,
  columns: readonly FileColumn[],
  { expanded, inTabOrder, revealed }: DocumentRowProps,
): HTMLTableRowElement {
  const hasMarkers = (document.state?.markers.length ?? 0) > 0;
  const fold = buildElement(
    'span.fold-arrow',
    hasMarkers && createIcon(expanded ? 'chevron-down' : 'chevron-right', 12),
  );
  const icon = createIcon(document.facts.icon, 14);
  const cells = columns.map((column) => {
    const text = column.text(document, app);
    if (column.id === 'name') {
      return buildElement(
        'td',
        { title: text, 'aria-label': text, colSpan: nameColumnSpan(columns) },
        fold,
        icon,
        buildLongName(text),
      );
    }
    if (column.id !== 'status') return buildElement('td', text);
    return buildElement('td', text && buildElement('span.modified-dot', { title: 'Unsaved changes' }, text));
  });
  return buildElement(
    'tr',
    {
      class: revealed && 'is-revealed',
      draggable: 'true',
      translate: 'no',
      tabindex: inTabOrder ? 0 : -1,
      'aria-selected': String(document === app.active),
      'aria-expanded': hasMarkers && String(expanded),
    },
    cells,
  );
}

export function createMarkerRow(
  app: App,
  { sampleRate }: AppDocument,
  marker: Marker,
  columns: readonly FileColumn[],
): HTMLTableRowElement {
  const isRange = marker.duration > 0;
  const name = marker.name || 'Marker';
  const start = app.formatTime(marker.start, sampleRate);
  return buildElement(
    'tr.marker-row',
    { tabindex: -1 },
    buildElement(
      'td',
      { title: name, 'aria-label': name, translate: 'no' },
      buildElement('span.fold-arrow'),
      createIcon(isRange ? 'bookmark' : 'flag', 14),
      buildLongName(name),
    ),
    buildElement(
      'td',
      { colSpan: Math.max(1, columns.length - 1) },
      isRange ? `${start} – ${app.formatTime(markerEnd(marker), sampleRate)}` : start,
    ),
  );
}

/** The columns that the name spans: two if it is the only column, since rows of markers have two cells. */
export function nameColumnSpan(columns: readonly FileColumn[]): number {
  return columns.length === 1 ? 2 : 1;
}
