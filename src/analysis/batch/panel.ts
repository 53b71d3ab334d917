import type { App } from '../../core/app';
import { countOf } from '../../core/count-of';
import type { PanelInstance } from '../../core/dock/panel';
import { keepsFilesInBrowser } from '../../core/storage-place';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { buildSelect } from '../../core/ui/form';
import { oncePerFrame } from '../../core/ui/frames';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon, type IconName } from '../../core/ui/icons';
import { buildColumnHead, LongTable } from '../../core/ui/table/long-table';
import { RowSelection } from '../../core/ui/table/row-selection';
import { announce } from '../../core/ui/toast';
import { listFavorites } from '../../effect-ui/favorites/store';
import { type BatchExportSettings, normalizeBatchExportSettings } from '../../files/export/batch-settings';
import { ombrixSdk } from '../../files/sdk';
import { acceptDrops, addLocalFiles, addOpenFiles, addStoredFiles } from './adding';
import { Delivery } from './delivery';
import { buildExportButton } from './export-button';
import { batchExportText } from './export-text';
import { addBatchItems, type BatchItem, type BatchSource, removeBatchItems, resetBatchItems } from './items';
import { batchOutputNames } from './output-names';
import '../panel-foot.css';
import './panel.css';
import { createBatchRow, statusText } from './rows';
import { favoriteBatchProblem } from './run-favorite';
import { batchSampleType, firstSampleRate, probeBatchItems } from './sample-type';

export interface BatchPanel extends PanelInstance {
  readonly api: {
    add(sources: readonly BatchSource[]): void;
    run(): Promise<void>;
    cancel(): void;
    readonly items: readonly BatchItem[];
  };
}

/** Applies a favorite to many files and writes each as a new one. */
export function createBatchPanel(app: App): BatchPanel {
  const { prefs } = app;
  let items: readonly BatchItem[] = [];
  /** There from the press on Run until all files have arrived: one run at a time. */
  let run: AbortController | null = null;
  let outputNames = new Map<string, string>();

  const settings = () => normalizeBatchExportSettings(prefs.get('batchExport'));
  const change = (changes: Partial<BatchExportSettings>) =>
    prefs.set('batchExport', { ...prefs.get('batchExport'), ...changes });
  const currentFavorite = () => listFavorites(prefs).find(({ id }) => id === settings().favorite) ?? null;

  const adders = [
    buildAdder('file-audio', 'Add Open Files', 'Add every open audio file', () => addOpenFiles(app, add)),
    buildAdder(
      'hard-drive',
      'Add Files...',
      'Add audio files from this device',
      () => void addLocalFiles(add),
      'Add Files from this device',
    ),
    buildAdder(
      'cloud',
      'From Ombrix...',
      'Add audio files from Ombrix',
      () => void addStoredFiles(app, add),
      'Add Files from Ombrix',
    ),
  ];
  // What is kept in this browser is chosen from the device, too.
  const hasCloud = ombrixSdk() !== null && !keepsFilesInBrowser();
  adders[2].hidden = !hasCloud;
  const remove = buildIconButton('trash-2', 'Remove selected files', { onclick: removeSelected });
  const clear = buildIconButton('x', 'Clear the list', { onclick: clearList });
  const table: LongTable<BatchItem> = new LongTable({
    label: 'Files to process',
    multiselectable: true,
    keyOf: ({ id }) => id,
    partsOf: (item) => [
      ...Object.values(looksOf(item)),
      statusText(item),
      item.status,
      Math.round(100 * item.progress),
    ],
    createRow: (item) => createBatchRow(item, looksOf(item)),
  });
  const selection = new RowSelection(table, drawRows);
  table.setColumns(
    (
      [
        ['File', ''],
        ['Sample Type', '172px'],
        ['Output', ''],
        ['Status', ''],
      ] as const
    ).map(([title, width]) => buildColumnHead(title, { width })),
  );
  const favorite = buildElement('select', {
    'aria-label': 'Favorite to apply',
    onchange: () => change({ favorite: favorite.value }),
  });
  const problem = buildElement('p.note', { role: 'status' });
  const exportText = buildElement('span.foot-text');
  const exportButton = buildExportButton(editSettings);
  const summary = buildElement('span.foot-text', { 'aria-live': 'polite' });
  const delivery = new Delivery(app);
  // It takes the place of Run: the second click of a double-click there means nothing here.
  const cancelButton = buildButton('Cancel', ({ detail }: MouseEvent) => detail < 2 && cancel());
  const runButton = buildElement(
    'button.button.primary',
    { type: 'button', onclick: start },
    createIcon('play', 14),
    'Run',
  );
  const el = buildElement(
    'div.batch-panel.table-panel.file-list-panel',
    buildElement('div.toolbar', adders, buildElement('span.spacer'), remove, clear),
    table.el,
    buildElement(
      'div.panel-foot',
      buildElement('div.foot-row', buildElement('span.foot-label', 'Favorite'), favorite),
      problem,
      buildElement('div.foot-row', buildElement('span.foot-label', 'Export'), exportText, exportButton),
      buildElement('div.foot-row', summary, delivery.button, cancelButton, runButton),
    ),
  );

  function looksOf(item: BatchItem) {
    return {
      selected: selection.ids.has(item.id),
      inTabOrder: item === selection.current,
      sampleType: batchSampleType(item),
      planned: outputNames.get(item.id) ?? '',
    };
  }

  function drawRows(): void {
    selection.items = items;
    remove.disabled = run !== null || selection.ids.size === 0;
    const places = hasCloud ? 'files from this device or from Ombrix,' : 'files from this device,';
    table.show(items, `Add open files, ${places} or drop files here.`);
    if (!run) return;
    const done = items.filter(({ status }) => status === 'done').length;
    summary.textContent = `${done} of ${countOf(items.length, 'file')} processed`;
  }
  /** Many rows report how far they are, and only theirs are drawn anew. */
  const drawProgress = oncePerFrame(drawRows);

  function refresh(): void {
    const current = settings();
    const chosen = currentFavorite();
    const choices = listFavorites(prefs).map(({ id, name }) => [id, name] as const);
    favorite.replaceChildren(...buildSelect([['', 'None (convert only)'], ...choices]).options);
    favorite.value = chosen?.id ?? '';
    problem.textContent = favoriteBatchProblem(chosen);
    problem.hidden = !problem.textContent;
    exportText.textContent = exportText.title = batchExportText(current);
    outputNames = new Map(batchOutputNames(items, current).map((name, i) => [items[i].id, name]));

    const running = run !== null;
    for (const control of [...adders, favorite, exportButton]) control.disabled = running;
    clear.disabled = runButton.disabled = running || items.length === 0;
    runButton.hidden = running;
    cancelButton.hidden = !running;
    // Screen readers would count along.
    summary.ariaLive = running ? 'off' : 'polite';
    if (!running && items.every(({ status }) => status === 'ready')) {
      summary.textContent = items.length > 0 ? `${countOf(items.length, 'file')} ready` : '';
    }
    drawRows();
    void probeBatchItems(items, drawProgress);
  }

  function add(sources: readonly BatchSource[]): void {
    if (run || sources.length === 0) return;
    const result = addBatchItems(items, sources);
    items = result.items;
    if (result.added > 0) announce(`${countOf(result.added, 'file')} added`);
    else app.notify('Those files are already in the list.');
    refresh();
  }

  function removeSelected(): void {
    if (run || selection.ids.size === 0) return;
    const count = items.length;
    items = removeBatchItems(items, selection.ids);
    announce(`${countOf(count - items.length, 'file')} removed`);
    refresh();
  }

  function clearList(): void {
    if (run) return;
    items = [];
    announce('List cleared');
    refresh();
  }

  function handleKey(event: KeyboardEvent): void {
    const removes = event.key === 'Delete' || event.key === 'Backspace';
    if (removes && table.itemAt(event.target)) removeSelected();
    else if (!selection.handleKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  async function editSettings(): Promise<void> {
    const { editBatchExportSettings } = await import('./export-dialog');
    const changed = await editBatchExportSettings(app, settings(), { sourceRate: firstSampleRate(items) });
    if (changed) change(changed);
  }

  function cancel(): void {
    run?.abort();
  }

  async function start(): Promise<void> {
    if (run || items.length === 0) return;
    const chosen = currentFavorite();
    const reason = favoriteBatchProblem(chosen);
    if (reason) {
      app.notify(`${chosen!.name}: ${reason}`, { error: true });
      return;
    }
    const running = new AbortController();
    run = running;
    items = resetBatchItems(items);
    refresh();
    try {
      const { processAll } = await import('./process-all');
      const outcome = await processAll(app, items, {
        favorite: chosen,
        settings: settings(),
        delivery,
        signal: running.signal,
        onUpdate(changed) {
          items = changed;
          drawProgress();
        },
      });
      if (outcome) summary.textContent = outcome;
    } finally {
      run = null;
      refresh();
      const failed = items.find(({ status }) => status === 'error');
      if (failed) table.reveal(failed);
    }
  }

  table.body.addEventListener('click', (event) => {
    const item = table.itemAt(event.target);
    // A finger finds no tooltip, and the reason is often longer than the column.
    const isTouch = (event as PointerEvent).pointerType === 'touch';
    if (isTouch && item?.status === 'error') app.notify(item.message, { error: true });
  });
  table.body.addEventListener('keydown', handleKey);
  acceptDrops(el, add);
  app.on('documents', () => {
    if (run) return;
    const left = items.filter(({ source }) => source.type !== 'doc' || app.documents.includes(source.doc));
    if (left.length === items.length) return;
    items = left;
    refresh();
  });
  app.on('prefs', (key) => {
    if (!run && (key === 'favorites' || key === 'batchExport')) refresh();
  });
  refresh();

  return {
    el,
    show: refresh,
    focus() {
      if (selection.current) table.focus(selection.current);
      else adders[0].focus();
    },
    api: {
      add,
      run: start,
      cancel,
      get items() {
        return items;
      },
    },
  };
}

function buildAdder(icon: IconName, text: string, title: string, onclick: () => void, label = text) {
  return buildButton(buildElement('span.wide-label', text), onclick, { icon, title, 'aria-label': label });
}
