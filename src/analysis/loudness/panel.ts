import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { countOf } from '../../core/count-of';
import { formatReading } from '../../core/decibels';
import type { PanelInstance } from '../../core/dock/panel';
import type { AppDocument } from '../../core/documents/document';
import { folderText } from '../../core/storage-place';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { redrawWhileShown } from '../../core/ui/frames';
import { buildIconButton } from '../../core/ui/icon-button';
import { buildColumnHead, LongTable } from '../../core/ui/table/long-table';
import { announce } from '../../core/ui/toast';
import { type BatchExportSettings, normalizeBatchExportSettings } from '../../files/export/batch-settings';
import { Delivery } from '../batch/delivery';
import { buildExportButton } from '../batch/export-button';
import { batchExportText } from '../batch/export-text';
import '../panel-foot.css';
import { createLiveLoudness } from './live-line';
import { currentLoudness, type MatchEntry, MatchList } from './match-list';
import './panel.css';
import { changeMatchLoudness, type MatchLoudnessSettings, readMatchLoudnessSettings } from './settings';
import { createTargetControls } from './target-controls';

const columns = [
  ['File', ''],
  ['Loudness', '84px'],
  ['Total RMS', '76px'],
  ['Peak', '72px'],
  ['True Peak', '80px'],
  ['LRA', '60px'],
  ['Status', ''],
] as const;

/** Brings open files to one loudness, in place or as copies. */
export function createMatchLoudnessPanel(app: App): PanelInstance {
  const { prefs } = app;
  let selected: AudioDocument | null = null;
  let busy = false;
  const settings = () => readMatchLoudnessSettings(prefs.get('matchLoudness'));
  const exportSettings = () =>
    normalizeBatchExportSettings({ suffix: ' (matched)', ...prefs.get('matchLoudnessExport') });

  const { redraw, ...visibility } = redrawWhileShown(draw);
  const list = new MatchList(app, redraw);
  const delivery = new Delivery(app);
  const live = createLiveLoudness(app);

  const add = buildIconButton('file-plus', 'Add all open files', { onclick: () => list.add(app.documents) });
  const remove = buildIconButton('minus', 'Remove the selected file', { onclick: removeSelected });
  const clear = buildIconButton('trash-2', 'Clear the list', {
    onclick() {
      selected = null;
      list.keep(() => false);
    },
  });
  const scanButton = buildButton('Scan', scan);
  const runButton = buildElement('button.button.primary', { type: 'button', onclick: run });

  const target = createTargetControls(prefs);
  const exporting = buildCheckBox('Export', false);
  exporting.box.addEventListener('change', () =>
    changeMatchLoudness(prefs, { export: exporting.box.checked }),
  );

  const table = new LongTable<MatchEntry>({
    label: 'Files to match',
    keyOf: ({ doc }) => doc.id,
    partsOf: (entry) => [
      entry.doc.name,
      ...textsOf(entry),
      entry.doc === selected,
      entry === list.entries[0],
    ],
    createRow,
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
    const figure = (value: number, unit: string) => `${formatReading(value, 1)} ${unit}`;
    return [
      figure(integrated, 'LUFS'),
      figure(rmsDb, 'dB'),
      figure(peakDb, 'dB'),
      figure(truePeakDb, 'dBTP'),
      figure(range, 'LU'),
      status,
    ];
  }

  function createRow(entry: MatchEntry): HTMLTableRowElement {
    const { doc } = entry;
    const texts = textsOf(entry);
    const inTabOrder = selected ? doc === selected : entry === list.entries[0];
    return buildElement(
      'tr',
      { tabindex: inTabOrder ? 0 : -1, 'aria-selected': String(doc === selected) },
      buildElement('td', { title: doc.name }, doc.name),
      texts.map((text, i) => buildElement(i < 5 ? 'td.number' : 'td', { title: text }, text)),
    );
  }

  function draw(): void {
    const current = settings();
    const { export: exports } = current;
    const { entries } = list;
    target.show(current);
    exporting.box.checked = exports;
    runButton.textContent = exports ? 'Export' : 'Run';
    exportButton.disabled = !exports;
    exportNote.textContent = exportNote.title = exports
      ? batchExportText(exportSettings())
      : 'Off: Run changes the open files (one undo step each).';
    add.disabled = busy;
    scanButton.disabled = runButton.disabled = clear.disabled = busy || entries.length === 0;
    remove.disabled = busy || !selected;
    table.show(entries, 'Add open files to measure their loudness and match them to a target.');
  }

  function select(entry: MatchEntry | undefined): void {
    if (!entry) return;
    selected = entry.doc;
    draw();
    table.focus(entry);
  }

  function removeSelected(): void {
    if (busy || !selected) return;
    const index = list.entries.findIndex(({ doc }) => doc === selected);
    const removed = selected;
    const next = list.entries[index + 1] ?? list.entries[index - 1];
    selected = next?.doc ?? null;
    list.keep((doc) => doc !== removed);
    select(next);
  }

  /** One piece of work at a time. Says how it went, or why it failed. */
  async function work(failure: string, action: () => Promise<string | null>): Promise<void> {
    if (busy || list.entries.length === 0) return;
    busy = true;
    redraw();
    showOutcome();
    try {
      const outcome = await action();
      if (outcome !== null) caption.textContent = outcome;
    } catch (error) {
      caption.textContent = `${failure} failed: ${(error as Error).message}`;
    } finally {
      busy = false;
      redraw();
      showOutcome();
    }
  }

  /** In a low panel the settings fill it all. */
  function showOutcome(): void {
    foot.scrollIntoView({ block: 'nearest' });
  }

  function scan(): Promise<void> {
    return work('Scan', async () => {
      await list.scan();
      announce('Loudness scan complete');
      return 'Scan complete.';
    });
  }

  function run(): Promise<void> {
    const current = settings();
    if (current.export) return exportCopies(current);
    return work('Matching', async () => {
      const { matched, missed } = await list.match(current);
      const outcomes = [
        matched > 0 && `Matched ${countOf(matched, 'file')} to ${current.target.toFixed(1)} LUFS.`,
        missed > 0 && `${countOf(missed, 'file')} changed meanwhile.`,
      ].filter(Boolean);
      const outcome = outcomes.join(' ') || 'Nothing needed to change.';
      announce(outcome);
      return outcome;
    });
  }

  function exportCopies(current: MatchLoudnessSettings): Promise<void> {
    return work('Export', async () => {
      const result = await list.export(current, exportSettings(), delivery);
      if (!result) return null;
      const { exported, dir } = result;
      const outcome = `Exported ${countOf(exported, 'matched file')}${dir ? ` to ${folderText(dir)}` : ''}.`;
      announce(outcome);
      return outcome;
    });
  }

  async function editExport(): Promise<void> {
    const { editBatchExportSettings } = await import('../batch/export-dialog');
    const changed: Partial<BatchExportSettings> | null = await editBatchExportSettings(
      app,
      exportSettings(),
      {
        title: 'Match Loudness Export Settings',
        sourceRate: list.entries[0]?.doc.sampleRate,
      },
    );
    if (changed) prefs.set('matchLoudnessExport', { ...exportSettings(), ...changed });
  }

  table.body.addEventListener('click', ({ target }) => select(table.itemAt(target)));
  table.body.addEventListener('dblclick', ({ target }) => {
    const entry = table.itemAt(target);
    if (entry) app.activate(entry.doc);
  });
  table.body.addEventListener('keydown', (event) => {
    const entry = table.itemAt(event.target);
    if (!entry) return;
    const step = ({ ArrowDown: 1, ArrowUp: -1 } as const)[event.key];
    if (step) select(list.entries[list.entries.indexOf(entry) + step]);
    else if (event.key === 'Delete' || event.key === 'Backspace') {
      selected = entry.doc;
      removeSelected();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  });
  app.on('documents', () => {
    if (selected && !app.documents.includes(selected)) selected = null;
    list.keep((doc) => app.documents.includes(doc));
  });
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
    /** Adds a file to the list of Match Loudness. There once the panel has been opened. */
    matchLoudnessAdd?(document: AppDocument): void;
  }
}
