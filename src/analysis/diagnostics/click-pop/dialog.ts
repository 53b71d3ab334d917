import type { AudioDocument } from '../../../audio/audio-document';
import type { App } from '../../../core/app';
import { pluralize } from '../../../core/pluralize';
import { buildButton } from '../../../core/ui/button';
import { createDisclosure } from '../../../core/ui/controls/disclosure';
import { showDialog } from '../../../core/ui/dialog';
import { buildElement } from '../../../core/ui/element';
import { createPresetList } from '../../../effect-ui/dialog/preset-list';
import {
  fxColumns,
  fxGroup,
  paramCheckbox,
  paramControls,
  paramHotNumber,
} from '../../../effect-ui/form/bound-controls';
import type { EffectValues } from '../../../effects/params';
import type { DiagnosticsRunner } from '../runner';
import { createClickTable } from './click-table';
import { createClickGraph } from './graph';
import { ClickRemoval, maxFillFrames } from './removal';
import '../../../effect-ui/dialog/effect-dialog.css';
import './dialog.css';

export interface ClickPopDialog {
  /** Settles when the dialog has closed. */
  readonly closed: Promise<void>;
  scan(): Promise<void>;
  /** With `all`, also resets the thresholds and finds the clicks. */
  scanLevels(all?: boolean): Promise<void>;
  repair(): Promise<void>;
  fill(): Promise<void>;
  set(changes: EffectValues): void;
  readonly state: Pick<ClickRemoval, 'scan' | 'list' | 'chosen'> & { readonly values: EffectValues };
}

/** Opens the dialog that detects clicks, plots them against the thresholds, and repairs those with a tick. */
export function openClickPopDialog(
  app: App,
  document: AudioDocument,
  { runner, autoScan = true }: { runner?: DiagnosticsRunner; autoScan?: boolean } = {},
): ClickPopDialog {
  const removal = new ClickRemoval(app, document, () => refresh(), runner);
  const { effect, job } = removal;
  const graph = createClickGraph(removal);
  const table = createClickTable(removal);

  const find = buildButton('Find Clicks', () => removal.findClicks(), {
    title: 'Find the clicks the Detect curve passes in the selection (or the file)',
  });
  const allLevels = buildButton('Scan For All Levels', () => removal.scanLevels(true), {
    title: 'Measure the levels, set both curves from Sensitivity and Discrimination, then find clicks',
  });
  const thresholdLevels = buildButton('Scan For Threshold Levels', () => removal.scanLevels(), {
    title: 'Measure the minimum, average and maximum level of the selection (or the file)',
  });
  const fill = buildButton('Fill Single Click', () => removal.fillSelection(), {
    title: `Rebuild the selected audio from its surroundings (up to ${maxFillFrames} samples)`,
  });
  const { select: presets } = createPresetList(effect, buildElement('div'));
  const body = buildElement(
    'div.click-pop',
    buildElement('label.field', 'Presets:', presets),
    buildElement('div.click-views', graph.el, table.el),
    buildElement('div.click-job', find, job.el),
    fxColumns(
      fxGroup(
        'Detection',
        buildElement('div.click-buttons', allLevels, thresholdLevels),
        paramControls(effect, ['sensitivity', 'discrimination']),
        buildThresholds(removal),
        paramCheckbox(effect, 'verify'),
      ),
      [
        fxGroup(
          'Correction',
          buildElement('div.click-buttons', fill),
          paramControls(effect, ['runSize', 'oversample']),
        ),
        createDisclosure('Advanced', paramControls(effect, ['passes', 'bigPops', 'crackle']), {
          prefs: app.prefs,
          key: 'clickPop',
        }),
      ],
    ),
  );

  const dialog = showDialog({
    title: removal.title,
    body,
    buttons: [
      { label: 'Close', value: null },
      { label: 'Repair', value: 'repair', primary: true },
    ],
    async onSubmit() {
      await removal.repair();
      return false;
    },
    className: 'fx-dialog click-pop-dialog',
    initialFocus: '.click-job button',
  });
  const repair = body.closest('.dialog')!.querySelector<HTMLButtonElement>('.dialog-footer .primary')!;

  function refresh(): void {
    const { scan, chosen } = removal;
    find.textContent = scan ? 'Scan Again' : 'Find Clicks';
    for (const button of [find, allLevels, thresholdLevels]) button.disabled = job.running;
    fill.disabled = !removal.canFill;
    const clicks = pluralize(chosen.size, 'Click');
    repair.textContent = chosen.size > 0 ? `Repair ${clicks}` : 'Repair';
    repair.disabled = job.running || chosen.size === 0;
    table.refresh();
    graph.refresh();
  }

  const unsubscribe = document.on('change', ({ kind }) => {
    if (kind === 'selection') fill.disabled = !removal.canFill;
  });
  refresh();
  if (autoScan) void removal.findClicks();
  return {
    closed: dialog.then(() => {
      unsubscribe();
      removal.close();
    }),
    scan: () => removal.findClicks(),
    scanLevels: (all) => removal.scanLevels(all),
    repair: () => removal.repair(),
    fill: () => removal.fillSelection(),
    set: (changes) => removal.set(changes),
    get state() {
      const { scan, list, chosen } = removal;
      return { scan, list, chosen, values: effect.values };
    },
  };
}

/** Number fields for the corners of both curves. */
function buildThresholds({ effect }: ClickRemoval): HTMLElement {
  const rows = (
    [
      ['Maximum', 'Max'],
      ['Average', 'Avg'],
      ['Minimum', 'Min'],
    ] as const
  ).map(([name, place]) => [
    buildElement('span.name', `${name}:`),
    paramHotNumber(effect, `level${place}`, { label: `${name} level` }),
    paramHotNumber(effect, `detect${place}`),
    paramHotNumber(effect, `reject${place}`),
  ]);
  const heads = ['', 'Level', 'Detect', 'Reject'].map((head) => buildElement('span.head', head));
  return buildElement('div.click-thresholds', heads, rows);
}
