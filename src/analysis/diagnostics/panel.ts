import { holdsStill } from '../../audio/audio-command';
import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { countOf } from '../../core/count-of';
import type { PanelInstance } from '../../core/dock/panel';
import type { EditPlacement } from '../../core/documents/timeline-document';
import { buildButton } from '../../core/ui/button';
import { createSelect } from '../../core/ui/controls/select';
import { formatDb } from '../../core/ui/decibels';
import { buildElement } from '../../core/ui/element';
import { redrawWhileShown } from '../../core/ui/frames';
import { buildIconButton } from '../../core/ui/icon-button';
import { timeFormatPrefKeys } from '../../core/ui/time-format';
import { EditedEffect } from '../../effect-ui/dialog/edited-effect';
import { createPresetList } from '../../effect-ui/dialog/preset-list';
import { boundForm } from '../../effect-ui/form/bound-controls';
import {
  chosenDiagnostic,
  type Diagnostic,
  diagnosticEffect,
  diagnosticsList,
  storeDiagnostic,
  storedValues,
} from './diagnostic-list';
import { InlineJob } from './inline-job';
import '../panel-foot.css';
import './panel.css';
import { type DiagnosticProblem, frameAfterRemoval } from './problems';
import { ResultTable } from './result-table';
import { actOnProblems, type FoundProblems, markFound } from './results';
import { isProblemInSight, selectProblem, zoomToProblem } from './reveal';
import { scanDiagnostic } from './scan';

export interface DiagnosticsPanel extends PanelInstance {
  /** Chooses a diagnostic, unless work is under way. */
  select(id: string): void;
}

const fileChanged = 'The file changed. Scan again to update the list.';

/** Finds clicks, clipping and silences in the active file, shows each, and repairs, deletes or marks them. */
export function createDiagnosticsPanel(app: App): DiagnosticsPanel {
  let diagnostic: Diagnostic;
  let effect: EditedEffect;
  let found: FoundProblems | null = null;
  /** While the panel itself changes the file, which its results go along with. */
  let applying = false;

  const { redraw, show, hide } = redrawWhileShown(draw);
  const job = new InlineJob('Diagnostics progress', draw);
  const chooser = createSelect({
    options: diagnosticsList.map(({ id, label }) => ({ value: id, label })),
    label: 'Diagnostic',
    onChange: switchTo,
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
    onReveal: (problem) => {
      const { document } = found!;
      if (!isProblemInSight(document, problem)) zoomToProblem(document, problem);
      selectProblem(document, problem);
    },
    onAct: () => act(table.selected),
  });
  const gainNote = buildElement('p.note', { id: 'diagnostics-gain-note' });
  const count = buildElement('span.foot-text');
  const describedByNote = { 'aria-describedby': gainNote.id };
  const actOnSelected = buildButton('', () => act(table.selected), describedByNote);
  const actOnAll = buildButton('', () => act(found!.problems), describedByNote);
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

  function switchTo(id: string): void {
    setUp(diagnosticsList.find((each) => each.id === id)!);
    storeDiagnostic(app.prefs, diagnostic, effect.values);
  }

  function setUp(chosen: Diagnostic): void {
    diagnostic = chosen;
    chooser.value = chosen.id;
    const def = diagnosticEffect(diagnostic);
    effect = new EditedEffect({ app, def, values: storedValues(app.prefs, diagnostic) });
    const { select } = createPresetList(effect, presets);
    select.ariaLabel = 'Preset';
    presets.replaceChildren(select);
    settings.replaceChildren(boundForm(effect, {}));
    effect.subscribe((values) => {
      storeDiagnostic(app.prefs, diagnostic, values);
      showGainNote();
    });
    found = null;
    table.restart();
    job.say('');
    draw();
  }

  /** Says how work on a file has gone, unless another one is in front by now. */
  function tell(document: AudioDocument, outcome: string): void {
    job.say(document === app.active ? outcome : '');
  }

  /** What was found in the active file, while the panel looks for the same. */
  function current(): FoundProblems | null {
    return found && found.document === app.active ? found : null;
  }

  function draw(): void {
    const document = activeAudioDocument(app);
    const results = current();
    const problems = results?.problems ?? [];
    const { running } = job;
    const { action, noun } = diagnostic;
    const selected = table.selected.length;

    for (const control of [chooser, ...presets.querySelectorAll('select')]) control.disabled = running;
    scanSelection.disabled = running || !document?.hasSelection;
    scanFile.disabled = running || !document?.length;

    actOnSelected.textContent = `${action} Selected`;
    actOnAll.textContent = `${action} All`;
    markButton.textContent = selected > 0 ? 'Mark Selected' : 'Mark All';
    markButton.hidden = diagnostic.id === 'markAudio';
    actOnSelected.disabled = running || selected === 0;
    actOnAll.disabled = markButton.disabled = running || problems.length === 0;
    const total = countOf(problems.length, noun);
    count.textContent = !results ? '' : selected > 0 ? `${selected} of ${total}` : total;
    showGainNote();
    table.show(problems, document?.channelCount ?? 0, document?.length ?? 0, emptyText());
  }

  function emptyText(): string {
    if (!activeAudioDocument(app)) return 'Open an audio file to scan it for clicks, clipping and silence.';
    const results = current();
    if (!results) return 'Choose a diagnostic, then scan the selection or the whole file.';
    const { noun } = diagnostic;
    return results.count > 0 ? `No ${noun}s left. Scan again to look for more.` : `No ${noun}s found.`;
  }

  function showGainNote(): void {
    const gain = Number((found ?? effect).values.gain ?? 0);
    const results = current();
    const isPart = results && results.range[1] - results.range[0] < results.document.length;
    const target = isPart ? 'the scanned selection' : 'the whole scanned range';
    gainNote.hidden = gain === 0;
    gainNote.textContent = gain
      ? `Repair also changes the level of ${target} by ${formatDb(gain)} (Gain setting).`
      : '';
  }

  async function scan(ofSelection: boolean): Promise<void> {
    const document = activeAudioDocument(app);
    if (!document || job.running) return;
    const isPart = ofSelection && document.hasSelection;
    const { start, end } = isPart ? document.selection : { start: 0, end: document.length };
    if (end <= start) return;
    const { state } = document;
    const { values } = effect;
    const texts = {
      working: `Scanning ${isPart ? 'the selection' : document.name}...`,
      cancelled: 'Scan cancelled.',
      failed: 'Scan failed',
    };
    // In a low panel, what comes of it would stay out of sight.
    el.scrollTop = el.scrollHeight;
    const result = await job.run(texts, (signal, onProgress) => {
      const { channels, sampleRate: rate } = state;
      return scanDiagnostic({
        effect: diagnostic.id,
        values,
        channels,
        rate,
        start,
        end,
        signal,
        onProgress,
      });
    });
    if (!result) return;
    if (document.state !== state) {
      tell(document, fileChanged);
      return;
    }
    const { length } = result.problems;
    found = { ...result, document, state, diagnostic, values, range: [start, end], count: length };
    table.restart();
    const { noun } = diagnostic;
    tell(document, length > 0 ? `${countOf(length, noun)} found.` : `No ${noun}s found.`);
    draw();
  }

  /** The results, if they can be acted on. Says why not. */
  function upToDate(): FoundProblems | null {
    const results = current();
    if (!results || job.running) return null;
    if (!holdsStill(results.document, app)) job.say('Results can be acted on when the recording has ended.');
    else if (results.document.state === results.state) return results;
    else job.say('The file changed since the scan. Scan again before acting on the results.');
    return null;
  }

  async function act(chosen: readonly DiagnosticProblem[]): Promise<void> {
    const results = upToDate();
    if (!results || chosen.length === 0) return;
    const { action, noun } = diagnostic;
    const whatIs = (count: number) => `${action} ${countOf(count, noun)}`;
    const changed = await job.run({ working: `${whatIs(chosen.length)}...` }, (signal, onProgress) =>
      actOnProblems(results, chosen, { signal, onProgress }),
    );
    if (!changed) return;
    const left = changed.left?.length ?? 0;
    const done = chosen.length - left;
    const leftAlone = `left as ${left === 1 ? 'it was' : 'they were'}.`;
    if (done === 0) {
      tell(results.document, `${countOf(left, noun)} ${leftAlone}`);
      return;
    }
    const what = whatIs(done);
    if (!(await apply(results, changed, what))) return;
    if (left > 0) {
      tell(results.document, `Repaired ${countOf(done, noun)}, ${left} ${leftAlone}`);
      return;
    }
    const gain = Number(results.values.gain ?? 0);
    const levelChange = gain ? ` The scanned range was changed by ${formatDb(gain)}.` : '';
    tell(results.document, `${what}: done.${levelChange}`);
  }

  async function mark(): Promise<void> {
    const results = upToDate();
    if (!results) return;
    const { noun } = diagnostic;
    const chosen = table.selected.length > 0 ? table.selected : results.problems;
    const marked = markFound(results, chosen, noun[0].toUpperCase() + noun.slice(1));
    if (await apply(results, marked, `Mark ${countOf(chosen.length, noun)}`)) {
      job.say(`${countOf(chosen.length, 'marker')} added.`);
    }
  }

  /** Records what was made of the results, and keeps them in step with it. */
  async function apply(before: FoundProblems, after: FoundProblems, what: string): Promise<boolean> {
    const { document } = before;
    if (document.state !== before.state) {
      job.say('The file changed while working. Nothing was changed.');
      return false;
    }
    applying = true;
    try {
      const label = `${effect.def.name}: ${what}`;
      if (!(await document.apply(label, after.state, placementAfter(document, after)))) return false;
    } finally {
      applying = false;
    }
    found = { ...after, state: document.state };
    table.clearSelection();
    draw();
    return true;
  }

  app.on('active', () => {
    table.clearSelection();
    if (!job.running) job.say('');
    redraw();
  });
  app.on('documents', () => {
    if (found && !app.documents.includes(found.document)) found = null;
  });
  app.on('doc-change', (document, { kind }) => {
    if (document !== app.active || !['selection', 'edit', 'history'].includes(kind)) return;
    if (!applying && current() && found?.state !== found?.document.state) {
      found = null;
      table.restart();
      job.say(fileChanged);
    }
    redraw();
  });
  app.on('prefs', (key) => {
    if (!timeFormatPrefKeys.has(key)) return;
    table.forgetLooks();
    redraw();
  });
  setUp(chosenDiagnostic(app.prefs));

  return {
    el,
    show,
    hide,
    focus: () => chooser.focus(),
    select(id) {
      if (job.running || id === diagnostic.id || !diagnosticsList.some((each) => each.id === id)) return;
      switchTo(id);
    },
  };
}

/** Selection and cursor stay with the sound that they are on. */
function placementAfter(
  { selection, cursor }: AudioDocument,
  { removed = [] }: FoundProblems,
): EditPlacement {
  const moved = (frame: number) => frameAfterRemoval(frame, removed);
  return { selection: { start: moved(selection.start), end: moved(selection.end) }, cursor: moved(cursor) };
}
