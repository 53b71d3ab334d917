import type { App } from '../../core/app';
import { formatReading } from '../../core/decibels';
import type { PanelInstance } from '../../core/dock/panel';
import type { AppDocument } from '../../core/documents/document';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildButton } from '../../core/ui/button';
import { buildElement, setText } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { buildIconButton } from '../../core/ui/icon-button';
import { RowSelection } from '../../core/ui/table/row-selection';
import { buildColumnHead, VirtualTable } from '../../core/ui/table/virtual-table';
import { Delivery } from '../batch/delivery';
import { buildExportButton } from '../batch/export-button';
import { batchExportText } from '../batch/export-text';
import '../panel-foot.css';
import { createLiveLoudness } from './live-loudness';
import { currentLoudness, type MatchEntry } from './match-list';
import { LoudnessMatching } from './matching';
import './panel.css';
import { changeMatchLoudness } from './settings';
import { createTargetControls } from './target-controls';

const columns = [
  ['File', ''],
  ['Loudness', '84px'],
  ['Total RMS', '76px'],
  ['Peak', '72px'],
  ['True Peak', '88px'],
  ['LRA', '60px'],
  ['Status', ''],
] as const;

/** Matches the loudness of open files, in place or as exported copies. */
export function createMatchLoudnessPanel(app: App): PanelInstance {
  const { prefs } = app;
  const { redraw, ...visibility } = redrawWhileShown(draw);
  const delivery = new Delivery(app);
  const matching = new LoudnessMatching(app, delivery, redraw);
  const { list } = matching;
  const live = createLiveLoudness(app);

  const add = buildIconButton('file-plus', 'Add all open files', { onclick: () => list.add(app.documents) });
  const remove = buildIconButton('minus', 'Remove the selected file', { onclick: removeSelected });
  const clear = buildIconButton('trash-2', 'Clear the list', { onclick: () => list.keep(() => false) });
  const scanButton = buildButton('Scan', () => runInView(matching.scan()));
  const runButton = buildElement('button.button.primary', {
    type: 'button',
    onclick: () => runInView(matching.run()),
  });

  const target = createTargetControls(prefs);
  const exporting = buildCheckBox('Export', false);
  exporting.box.addEventListener('change', () =>
    changeMatchLoudness(prefs, { export: exporting.box.checked }),
  );

  const table = new VirtualTable<MatchEntry>({
    label: 'Files to match',
    keyOf: ({ id }) => id,
    dependenciesOf: (entry) => [
      entry.doc.name,
      ...textsOf(entry),
      selection.ids.has(entry.id),
      entry === selection.current,
    ],
    createRow,
  });
  // Single selection: the row with the focus is the selected one.
  const selection: RowSelection<MatchEntry> = new RowSelection(table, () => {
    selection.ids = new Set([selection.current!.id]);
    draw();
  });
  table.setColumns(
    columns.map(([title, width], i) => buildColumnHead(title, { width, isNumber: i > 0 && i < 6 })),
  );
  const exportButton = buildExportButton(editExport);
  const exportNote = buildElement('span.foot-text');
  const caption = buildElement('span.foot-text', { 'aria-live': 'polite' });
  const foot = buildElement(
    'div.panel-foot',
    buildElement('div.foot-row', exporting.el, exportNote, exportButton),
    buildElement('div.foot-row', caption, delivery.button),
    live.el,
  );
  const el = buildElement(
    'div.match-loudness.table-panel.file-list-panel',
    buildElement('div.toolbar', add, remove, clear, buildElement('span.spacer'), scanButton, runButton),
    target.el,
    table.el,
    foot,
  );

  function textsOf(entry: MatchEntry): string[] {
    const loudness = currentLoudness(entry);
    const status = entry.measured && !loudness ? 'Changed since scan' : entry.status;
    if (!loudness) return ['', '', '', '', '', status];
    const { integrated, rmsDb, peakDb, truePeakDb, range } = loudness;
    const formatValue = (value: number, unit: string) => `${formatReading(value, 1)} ${unit}`;
    return [
      formatValue(integrated, 'LUFS'),
      formatValue(rmsDb, 'dB'),
      formatValue(peakDb, 'dB'),
      formatValue(truePeakDb, 'dBTP'),
      formatValue(range, 'LU'),
      status,
    ];
  }

  function createRow(entry: MatchEntry): HTMLTableRowElement {
    const { doc } = entry;
    const texts = textsOf(entry);
    return buildElement(
      'tr',
      {
        tabindex: entry === selection.current ? 0 : -1,
        'aria-selected': String(selection.ids.has(entry.id)),
      },
      buildElement('td', { title: doc.name, translate: 'no' }, doc.name),
      texts.map((text, i) => buildElement(i < 5 ? 'td.number' : 'td', { title: text }, text)),
    );
  }

  function draw(): void {
    const { settings, exportSettings, busy } = matching;
    const { export: exports } = settings;
    const { entries } = list;
    selection.items = entries;
    target.show(settings);
    exporting.box.checked = exports;
    setText(runButton, exports ? 'Export' : 'Run');
    exportButton.disabled = !exports;
    exportNote.title = exports
      ? batchExportText(exportSettings)
      : 'Off: Run changes the open files (one undo step each).';
    setText(exportNote, exportNote.title);
    add.disabled = busy;
    scanButton.disabled = runButton.disabled = clear.disabled = busy || entries.length === 0;
    remove.disabled = busy || selection.ids.size === 0;
    setText(caption, matching.outcome);
    table.show(entries, 'Add open files to measure their loudness and match them to a target.');
  }

  function removeSelected(): void {
    const { current, ids } = selection;
    if (matching.busy || ids.size === 0) return;
    list.keep((doc) => doc !== current!.doc);
    draw();
    if (selection.current) selection.choose(selection.current);
  }

  /** Keeps the progress visible during a job: in a small panel, the settings would hide it. */
  async function runInView(work: Promise<void>): Promise<void> {
    foot.scrollIntoView({ block: 'nearest' });
    await work;
    draw();
    foot.scrollIntoView({ block: 'nearest' });
  }

  async function editExport(): Promise<void> {
    const { editBatchExportSettings } = await import('../batch/export-dialog');
    const { exportSettings } = matching;
    const changed = await editBatchExportSettings(app, exportSettings, {
      title: 'Match Loudness Export Settings',
      sourceRate: list.entries[0]?.doc.sampleRate,
    });
    if (changed) prefs.set('matchLoudnessExport', { ...matching.exportSettings, ...changed });
  }

  table.body.addEventListener('dblclick', ({ target }) => {
    const entry = table.itemAt(target);
    if (entry) app.activate(entry.doc);
  });
  table.body.addEventListener('keydown', (event) => {
    const removes = event.key === 'Delete' || event.key === 'Backspace';
    const entry = table.itemAt(event.target);
    if (removes && entry) {
      selection.choose(entry);
      removeSelected();
    } else if (!event.key.startsWith('Arrow') || !selection.handleKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  });
  // Also while the panel is hidden: its rows would keep closed files in memory.
  app.on('documents', draw);
  app.on('doc-change', (_, { kind }) => {
    if (['edit', 'history', 'rename'].includes(kind)) redraw();
  });
  app.on('prefs', (key) => {
    if (key.startsWith('matchLoudness')) redraw();
  });
  app.matchLoudnessAdd = (doc) => list.add([doc]);

  return {
    el,
    show() {
      if (list.entries.length === 0 && app.active) list.add([app.active]);
      live.show();
      visibility.show();
    },
    hide() {
      live.hide();
      visibility.hide();
    },
    focus: () => (list.entries.length > 0 ? runButton : add).focus(),
  };
}

declare module '../../core/services' {
  interface AppServices {
    /** Adds a file to the list of Match Loudness. Defined once the panel has been created. */
    matchLoudnessAdd?(document: AppDocument): void;
  }
}
