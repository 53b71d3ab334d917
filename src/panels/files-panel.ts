import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import type { AppDocument } from '../core/documents/document';
import { documentDragType } from '../core/documents/drag-types';
import { normalizeForSearch } from '../core/file-names';
import { commandButton, refreshCommandButtons } from '../core/shell/command-buttons';
import { oncePerFrame, redrawWhileShown } from '../core/ui/animation-frames';
import { buildElement } from '../core/ui/element';
import { buildSearchField } from '../core/ui/search-field';
import { timeFormatPrefKeys } from '../core/ui/time-format';
import { isTouchOnly } from '../core/ui/touch-only';
import { fileListColumns, filterFileList, readFileSort, readHiddenFileColumns } from './file-list';
import { createPreviewBar } from './file-preview-bar';
import { createDocumentRow, createMarkerRow, type FileRow, fileRowKey, nameColumnSpan } from './file-rows';
import './files-panel.css';
import { SortHeaders } from '../core/ui/table/sorting';
import { VirtualTable } from '../core/ui/table/virtual-table';
import { goToMarker } from './go-to-marker';

/** A table of the open documents, to switch between them and preview them. */
export function createFilesPanel(app: App): PanelInstance {
  const { prefs } = app;
  const expanded = new Set<string>();
  let revealed: ReadonlySet<string> = new Set();
  let listed: AppDocument[] = [];
  let columns: (typeof fileListColumns)[number][] = [];
  /** The document that was last scrolled into view or clicked. */
  let lastRevealedId: string | undefined;

  const search = buildSearchField('Search files', () => draw());
  const buttons = [
    commandButton(app, 'file.open', 'folder-open', 'Open'),
    commandButton(app, 'file.import', 'download', 'Import'),
    commandButton(app, 'file.newAudio', 'file-plus', 'New Audio File'),
    commandButton(app, 'mt.insertFiles', 'mode-multitrack', 'Insert into Multitrack'),
    commandButton(app, 'file.close', 'x', 'Close'),
  ];
  const headers = new SortHeaders(fileListColumns, (sort) => prefs.set('filesSort', sort));
  const table = new VirtualTable<FileRow>({
    label: 'Open files',
    keyOf: fileRowKey,
    createRow: ({ document, marker }) =>
      marker
        ? createMarkerRow(app, document, marker, columns)
        : createDocumentRow(app, document, columns, {
            expanded: expanded.has(document.id),
            revealed: revealed.has(document.id),
            inTabOrder: document === (listed.includes(app.active!) ? app.active : listed[0]),
          }),
    // Documents are mutable, so their rows are always redrawn.
    dependenciesOf: ({ document, marker }) => (marker ? [marker, document.sampleRate, columns.length] : [{}]),
  });
  const preview = createPreviewBar(app);
  const { redraw, show, hide } = redrawWhileShown(draw);

  function draw(): void {
    const hidden = readHiddenFileColumns(prefs);
    const sort = readFileSort(prefs);
    listed = filterFileList(app.documents, search.input.value, sort);
    // Without modified files, the names get the space of the status column.
    if (!listed.some(({ dirty }) => dirty)) hidden.add('status');
    columns = fileListColumns.filter(({ id }) => !hidden.has(id));
    table.el.classList.toggle('shows-status', !hidden.has('status'));
    headers.show(sort);
    headers.cells.get('name')!.colSpan = nameColumnSpan(columns);
    table.setColumns(columns.map(({ id }) => headers.cells.get(id)!));
    table.fitTimes(listed.map(({ length, sampleRate }) => app.formatLength(length, sampleRate)));
    table.show(
      listed.flatMap((document) => [{ document }, ...markerRowsOf(document)]),
      app.documents.length > 0
        ? 'No matching files'
        : `No open files. ${isTouchOnly() ? 'Use' : 'Drop audio here or use'} File > Open.`,
    );
    if (app.active && app.active.id !== lastRevealedId && table.el.clientHeight > 0) {
      table.reveal({ document: app.active });
      lastRevealedId = app.active.id;
    }
    refreshCommandButtons(app, buttons);
    preview.update();
  }

  function markerRowsOf(document: AppDocument): FileRow[] {
    if (!expanded.has(document.id)) return [];
    return (document.state?.markers ?? []).map((marker) => ({ document, marker }));
  }

  function setCollapsed(document: AppDocument, collapsed: boolean): void {
    if (collapsed) expanded.delete(document.id);
    else if (document.state?.markers.length) expanded.add(document.id);
    draw();
    table.focus({ document });
  }

  function choose({ document, marker }: FileRow): void {
    const wasActive = document === app.active;
    // Prevents scrolling to the row, which would move it from under the pointer.
    lastRevealedId = document.id;
    app.activate(document);
    if (marker) goToMarker(document, marker);
    else if (!wasActive && prefs.get('filesAutoPlay')) void app.play({ from: 0 });
  }

  function openEditor(document: AppDocument): void {
    app.activate(document);
    app.dock?.openPanel('editor');
  }

  function click({ target }: MouseEvent): void {
    const row = table.itemAt(target);
    if (!row) return;
    const { document, marker } = row;
    const onArrow = (target as Element).matches('.fold-arrow:not(:empty)');
    if (onArrow && !marker) setCollapsed(document, expanded.has(document.id));
    else choose(row);
  }

  function handleKey(event: KeyboardEvent): void {
    const row = table.itemAt(event.target);
    if (!row) return;
    const { document, marker } = row;
    const at = listed.indexOf(document);
    const goTo = (neighbour?: AppDocument) => neighbour && table.focus({ document: neighbour });
    if (event.key === 'ArrowDown') goTo(listed[at + 1]);
    else if (event.key === 'ArrowUp') goTo(listed[at - 1]);
    else if (event.key === 'Enter' && marker) choose(row);
    else if (marker) return;
    else if (event.key === 'Enter') openEditor(document);
    else if (event.key === 'ArrowRight') setCollapsed(document, false);
    else if (event.key === 'ArrowLeft') setCollapsed(document, true);
    else if (event.key === 'Delete' || event.key === 'Backspace') void app.closeDocument(document);
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  function reveal(ids: readonly string[]): void {
    revealed = new Set(ids);
    const documents = app.documents.filter(({ id }) => revealed.has(id));
    const query = normalizeForSearch(search.input.value.trim());
    if (documents.some(({ name }) => !normalizeForSearch(name).includes(query))) search.input.value = '';
    draw();
    const first = listed.find(({ id }) => revealed.has(id));
    if (first) table.reveal({ document: first });
  }

  table.body.addEventListener('click', click);
  table.body.addEventListener('dblclick', ({ target }) => {
    const row = table.itemAt(target);
    if (row && !row.marker && !(target as Element).matches('.fold-arrow')) openEditor(row.document);
  });
  table.body.addEventListener('keydown', handleKey);
  table.body.addEventListener('dragstart', ({ target, dataTransfer }) => {
    const row = table.itemAt(target);
    if (!row || !dataTransfer) return;
    dataTransfer.setData(documentDragType, row.document.id);
    dataTransfer.effectAllowed = 'copy';
  });
  app.on('transport', redraw);
  // Also redraws while hidden. Otherwise the panel would keep closed files in memory.
  app.on('documents', oncePerFrame(draw));
  app.on('active', () => {
    revealed = new Set();
    redraw();
  });
  app.on('reveal-files', reveal);
  app.on('prefs', (key) => {
    if (timeFormatPrefKeys.has(key)) table.invalidateRows();
    if (timeFormatPrefKeys.has(key) || key.startsWith('files') || key === 'loop') redraw();
  });
  app.on('doc-change', (_, { kind }) => {
    if (['edit', 'history', 'saved', 'rename'].includes(kind)) redraw();
  });
  const toolbar = buildElement('div.toolbar', buttons, search.el);
  const el = buildElement('div.files-panel.table-panel', toolbar, table.el, preview.el);
  return { el, show, hide };
}

declare module '../core/services' {
  interface AppEvents {
    /** Highlights documents in the Files panel and scrolls to them. */
    'reveal-files': [ids: readonly string[]];
  }
}
