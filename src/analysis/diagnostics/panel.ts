import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { formatDb } from '../../core/decibels';
import type { PanelInstance } from '../../core/dock/panel';
import { pluralize } from '../../core/pluralize';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildButton } from '../../core/ui/button';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement, setText } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { timeFormatPrefKeys } from '../../core/ui/time-format';
import { createPresetList } from '../../effect-ui/dialog/preset-list';
import { boundForm } from '../../effect-ui/form/bound-controls';
import { Diagnosis } from './diagnosis';
import { diagnosticsList } from './diagnostic-list';
import { InlineJob } from './inline-job';
import '../panel-foot.css';
import './panel.css';
import type { DiagnosticProblem } from './problems';
import { ResultTable } from './result-table';

export interface DiagnosticsPanel extends PanelInstance {
  /** Chooses a diagnostic, unless work is under way. */
  select(id: string): void;
}

/** Finds clicks, clipping and silences in the active file, shows each, and repairs, deletes or marks them. */
export function createDiagnosticsPanel(app: App): DiagnosticsPanel {
  const { redraw, show, hide } = redrawWhileShown(draw);
  const job = new InlineJob('Diagnostics progress', draw);
  const diagnosis = new Diagnosis(app, job, draw);
  const chooser = createSelect({
    options: diagnosticsList.map(({ id, label }) => ({ value: id, label })),
    label: 'Diagnostic',
    onChange: choose,
  });
  const presets = buildElement('span.preset-choice');
  const settings = buildElement('div.diagnostic-settings');
  const settingsButton = buildIconButton('sliders-horizontal', 'Hide settings', {
    size: 14,
    title: 'Show or hide settings',
    'aria-expanded': 'true',
    onclick() {
      settings.hidden = !settings.hidden;
      settingsButton.ariaExpanded = String(!settings.hidden);
      settingsButton.ariaLabel = settings.hidden ? 'Show settings' : 'Hide settings';
    },
  });
  const scanSelection = buildButton('Scan Selection', () => scan(true), { icon: 'search' });
  const scanFile = buildButton('Scan File', () => scan(false), { icon: 'search' });
  scanFile.classList.add('primary');

  const table = new ResultTable(app, {
    onSelect: draw,
    onReveal: (problem) => diagnosis.show(problem),
    onAct: () => applyAction(table.selected, true),
    onPlay: () => diagnosis.deselectClick(),
  });
  const gainNote = buildElement('p.note', { id: 'diagnostics-gain-note' });
  const count = buildElement('span.foot-text');
  const describedByNote = { 'aria-describedby': gainNote.id };
  const actOnSelected = buildButton('', () => applyAction(table.selected, true), describedByNote);
  const actOnAll = buildButton('', () => applyAction(found(), false), describedByNote);
  const markButton = buildButton('', mark, {
    title: 'Add a range marker for each selected result (all results when none is selected)',
  });
  const el = buildElement(
    'div.diagnostics-panel.table-panel',
    buildElement(
      'div.diagnostic-choice',
      buildElement('div.foot-row', buildElement('span.foot-label', 'Effect'), chooser, settingsButton),
      buildElement('div.foot-row', buildElement('span.foot-label', 'Preset'), presets),
    ),
    settings,
    buildElement('div.toolbar', scanSelection, scanFile),
    job.el,
    table.el,
    buildElement(
      'div.panel-foot',
      gainNote,
      buildElement('div.foot-row.actions', count, markButton, actOnSelected, actOnAll),
    ),
  );

  function choose(id: string): void {
    diagnosis.choose(id);
    buildSettings();
  }

  /** Builds the controls of the chosen diagnostic. */
  function buildSettings(): void {
    const { diagnostic, effect } = diagnosis;
    chooser.value = diagnostic.id;
    const { select } = createPresetList(effect, presets);
    select.ariaLabel = 'Preset';
    presets.replaceChildren(select);
    settings.replaceChildren(boundForm(effect, {}));
    effect.subscribe(showGainNote);
  }

  function found(): readonly DiagnosticProblem[] {
    return diagnosis.results?.problems ?? [];
  }

  /** Leaves out problems that have a marker. With a second one, an export by markers would contain the sound twice. */
  function unmarked(problems: readonly DiagnosticProblem[]): readonly DiagnosticProblem[] {
    return problems.filter(({ marked }) => !marked);
  }

  function actable(problems: readonly DiagnosticProblem[]): readonly DiagnosticProblem[] {
    return diagnosis.diagnostic.id === 'markAudio' ? unmarked(problems) : problems;
  }

  function markable(): readonly DiagnosticProblem[] {
    return unmarked(table.selected.length > 0 ? table.selected : found());
  }

  function draw(): void {
    const document = activeAudioDocument(app);
    const { diagnostic, results } = diagnosis;
    const problems = found();
    const { running } = job;
    const { action, noun } = diagnostic;
    const selected = table.selected.length;

    for (const control of [chooser, ...presets.querySelectorAll('select')]) control.disabled = running;
    scanSelection.disabled = running || !document?.hasSelection;
    scanFile.disabled = running || !document?.length;

    setText(actOnSelected, `${action} Selected`);
    setText(actOnAll, `${action} All`);
    setText(markButton, selected > 0 ? 'Mark Selected' : 'Mark All');
    markButton.hidden = diagnostic.id === 'markAudio';
    actOnSelected.disabled = running || actable(table.selected).length === 0;
    actOnAll.disabled = running || actable(problems).length === 0;
    markButton.disabled = running || markable().length === 0;
    const total = pluralize(problems.length, noun);
    count.textContent = !results ? '' : selected > 0 ? `${selected} of ${total}` : total;
    showGainNote();
    table.show(problems, document?.channelCount ?? 0, document?.length ?? 0, emptyText());
  }

  function emptyText(): string {
    if (!activeAudioDocument(app)) return 'Open an audio file to scan it for clicks, clipping and silence.';
    const { results, diagnostic } = diagnosis;
    if (!results) return 'Choose a diagnostic, then scan the selection or the whole file.';
    const { noun } = diagnostic;
    return results.count > 0 ? `No ${noun}s left. Scan again to look for more.` : `No ${noun}s found.`;
  }

  function showGainNote(): void {
    const { gain, results } = diagnosis;
    const isPart = results && results.range[1] - results.range[0] < results.document.length;
    const target = isPart ? 'the scanned selection' : 'the whole scanned range';
    gainNote.hidden = gain === 0;
    gainNote.textContent = gain
      ? `Repair also changes the level of ${target} by ${formatDb(gain)} (Gain setting), or more if the restored peaks would clip.`
      : '';
  }

  async function scan(ofSelection: boolean): Promise<void> {
    // In a small panel, the results would be out of sight.
    el.scrollTop = el.scrollHeight;
    if (!(await diagnosis.scan(ofSelection))) return;
    table.restart();
    draw();
  }

  async function applyAction(chosen: readonly DiagnosticProblem[], picked: boolean): Promise<void> {
    if (await diagnosis.applyAction(actable(chosen), picked)) clearSelection();
  }

  function mark(): void {
    if (diagnosis.mark(markable())) clearSelection();
  }

  function clearSelection(): void {
    table.clearSelection();
    draw();
  }

  addEventListener('focusin', ({ target }) => {
    if (!el.contains(target as Node)) diagnosis.deselectClick();
  });
  // A click on the Play button doesn't move the focus.
  app.commands.watch({
    before(id) {
      if (id === 'transport.play') diagnosis.deselectClick();
    },
  });
  app.on('active', () => {
    table.clearSelection();
    redraw();
  });
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && ['selection', 'edit', 'history'].includes(kind)) redraw();
  });
  app.on('prefs', (key) => {
    if (!timeFormatPrefKeys.has(key)) return;
    table.invalidateRows();
    redraw();
  });
  buildSettings();
  draw();

  return {
    el,
    show,
    hide,
    focus: () => chooser.focus(),
    select(id) {
      const isOther = id !== diagnosis.diagnostic.id && diagnosticsList.some((each) => each.id === id);
      if (isOther && !job.running) choose(id);
    },
  };
}
