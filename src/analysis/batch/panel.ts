import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { keepsFilesInBrowser } from '../../core/storage-place';
import { oncePerFrame } from '../../core/ui/animation-frames';
import { buildButton } from '../../core/ui/button';
import { buildElement, setText } from '../../core/ui/element';
import { buildSelect } from '../../core/ui/form';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon, type IconName } from '../../core/ui/icons';
import { RowSelection } from '../../core/ui/table/row-selection';
import { buildColumnHead, VirtualTable } from '../../core/ui/table/virtual-table';
import { listFavorites } from '../../effect-ui/favorites/store';
import { ombrixSdk } from '../../files/sdk';
import { acceptDrops, addLocalFiles, addOpenFiles, addStoredFiles } from './add-files';
import { Batch } from './batch';
import { Delivery } from './delivery';
import { buildExportButton } from './export-button';
import { batchExportText } from './export-text';
import type { BatchItem } from './items';
import { batchOutputNames } from './output-names';
import '../panel-foot.css';
import './panel.css';
import { createBatchRow, statusText } from './rows';
import { favoriteBatchProblem } from './run-favorite';
import { batchSampleType, firstSampleRate, probeBatchItems } from './sample-type';

export interface BatchPanel extends PanelInstance {
  readonly api: Batch;
}

/** Applies a favorite to many files and writes each as a new one. */
export function createBatchPanel(app: App): BatchPanel {
  const delivery = new Delivery(app);
  /** During a run, the rows are redrawn once per frame at most. */
  const drawRowsSoon = oncePerFrame(drawRows);
  const batch = new Batch(app, delivery, { onChange: refresh, onProgress: drawRowsSoon });
  let outputNames = new Map<string, string>();

  const add: Batch['add'] = (sources) => batch.add(sources);
  const addButtons = [
    buildAddButton('file-audio', 'Add Open Files', 'Add every open audio file', () => addOpenFiles(app, add)),
    buildAddButton(
      'hard-drive',
      'Add Files...',
      'Add audio files from this device',
      () => void addLocalFiles(add),
      'Add Files from this device',
    ),
    buildAddButton(
      'cloud',
      'From Ombrix...',
      'Add audio files from Ombrix',
      () => void addStoredFiles(app, add),
      'Add Files from Ombrix',
    ),
  ];
  // If files are stored in this browser instead of a cloud, this button would open the same picker as the one before.
  const hasCloud = ombrixSdk() !== null && !keepsFilesInBrowser();
  addButtons[2].hidden = !hasCloud;
  const remove = buildIconButton('trash-2', 'Remove selected files', { onclick: removeSelected });
  const clear = buildIconButton('x', 'Clear the list', { onclick: () => batch.clear() });
  const table: VirtualTable<BatchItem> = new VirtualTable({
    label: 'Files to process',
    multiselectable: true,
    keyOf: ({ id }) => id,
    dependenciesOf: (item) => [
      ...Object.values(rowPropsOf(item)),
      statusText(item),
      item.status,
      Math.round(100 * item.progress),
    ],
    createRow: (item) => createBatchRow(item, rowPropsOf(item)),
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
    onchange: () => batch.change({ favorite: favorite.value }),
  });
  const problem = buildElement('p.note', { role: 'status' });
  const exportText = buildElement('span.foot-text');
  const exportButton = buildExportButton(editSettings);
  const summary = buildElement('span.foot-text', { 'aria-live': 'polite' });
  // This button replaces Run, so it ignores the second click of a double-click.
  const cancelButton = buildButton('Cancel', ({ detail }: MouseEvent) => detail < 2 && batch.cancel());
  const runButton = buildElement(
    'button.button.primary',
    { type: 'button', onclick: run },
    createIcon('play', 14),
    'Run',
  );
  const el = buildElement(
    'div.batch-panel.table-panel.file-list-panel',
    buildElement('div.toolbar', addButtons, buildElement('span.spacer'), remove, clear),
    table.el,
    buildElement(
      'div.panel-foot',
      buildElement('div.foot-row', buildElement('span.foot-label', 'Favorite'), favorite),
      problem,
      buildElement('div.foot-row', buildElement('span.foot-label', 'Export'), exportText, exportButton),
      buildElement('div.foot-row', summary, delivery.button, cancelButton, runButton),
    ),
  );

  function rowPropsOf(item: BatchItem) {
    return {
      selected: selection.ids.has(item.id),
      inTabOrder: item === selection.current,
      sampleType: batchSampleType(item),
      planned: outputNames.get(item.id) ?? '',
    };
  }

  function drawRows(): void {
    const { items, running } = batch;
    selection.items = items;
    remove.disabled = running || selection.ids.size === 0;
    const places = hasCloud ? 'files from this device or from Ombrix,' : 'files from this device,';
    table.show(items, `Add open files, ${places} or drop files here.`);
    setText(summary, batch.summary);
  }

  function refresh(): void {
    const { items, settings, running } = batch;
    const choices = listFavorites(app.prefs).map(({ id, name }) => [id, name] as const);
    favorite.replaceChildren(...buildSelect([['', 'None (convert only)'], ...choices]).options);
    favorite.value = batch.favorite?.id ?? '';
    problem.textContent = favoriteBatchProblem(batch.favorite);
    problem.hidden = !problem.textContent;
    exportText.textContent = exportText.title = batchExportText(settings);
    outputNames = new Map(batchOutputNames(items, settings).map((name, i) => [items[i].id, name]));

    for (const control of [...addButtons, favorite, exportButton]) control.disabled = running;
    clear.disabled = runButton.disabled = running || items.length === 0;
    runButton.hidden = running;
    cancelButton.hidden = !running;
    // Otherwise screen readers would announce each finished file.
    summary.ariaLive = running ? 'off' : 'polite';
    drawRows();
    void probeBatchItems(items, drawRowsSoon);
  }

  function removeSelected(): void {
    batch.remove(selection.ids);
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
    const sourceRate = firstSampleRate(batch.items);
    const changed = await editBatchExportSettings(app, batch.settings, { sourceRate });
    if (changed) batch.change(changed);
  }

  async function run(): Promise<void> {
    await batch.run();
    const failed = batch.items.find(({ status }) => status === 'error');
    if (failed) table.reveal(failed);
  }

  table.body.addEventListener('click', (event) => {
    const item = table.itemAt(event.target);
    // There are no tooltips on touchscreens, and the error is often longer than the column.
    const isTouch = (event as PointerEvent).pointerType === 'touch';
    if (isTouch && item?.status === 'error') app.notify(item.message, { error: true });
  });
  table.body.addEventListener('keydown', handleKey);
  acceptDrops(el, add);
  app.on('prefs', (key) => {
    if (!batch.running && (key === 'favorites' || key === 'batchExport')) refresh();
  });
  refresh();

  return {
    el,
    show: refresh,
    focus() {
      if (selection.current) table.focus(selection.current);
      else addButtons[0].focus();
    },
    api: batch,
  };
}

function buildAddButton(icon: IconName, text: string, title: string, onclick: () => void, label = text) {
  return buildButton(buildElement('span.wide-label', text), onclick, { icon, title, 'aria-label': label });
}
