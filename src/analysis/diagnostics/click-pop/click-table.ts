import { buildElement } from '../../../core/ui/element';
import { RowSelection, toggleId } from '../../../core/ui/table/row-selection';
import { buildColumnHead, VirtualTable } from '../../../core/ui/table/virtual-table';
import { problemChannelsText } from '../problem-rows';
import type { DiagnosticProblem } from '../problems';
import { maxStrength } from './graph';
import type { ClickRemoval } from './removal';

const columns: readonly [title: string, width: string][] = [
  ['#', '52px'],
  ['Time', 'var(--time-width)'],
  ['Channel', '64px'],
  ['Level', '60px'],
  ['Strength', ''],
];

/** A table of the clicks above the Detect curve. Those to repair have a tick. */
export function createClickTable(removal: ClickRemoval): { el: HTMLElement; refresh(): void } {
  const { app, document, job } = removal;
  const all = buildElement('input', {
    type: 'checkbox',
    'aria-label': 'Repair all detected clicks',
    onchange: () => removal.choose(all.checked ? removal.list.map(({ id }) => id) : []),
  });
  const table = new VirtualTable<DiagnosticProblem>({
    label: 'Detected clicks',
    keyOf: ({ id }) => id,
    dependenciesOf: (click) => [
      click,
      removal.chosen.has(click.id),
      click === selection.current,
      job.running,
    ],
    createRow,
  });
  // Only the focused row matters here: ticks, not the selection, tell which clicks are repaired.
  const selection: RowSelection<DiagnosticProblem> = new RowSelection(table, (click) => {
    removal.goTo(click!);
    refresh();
  });
  table.setColumns([
    buildElement('th', { style: { width: '32px' } }, all),
    ...columns.map(([title, width]) => buildColumnHead(title, { width, isNumber: title !== 'Channel' })),
  ]);
  table.fitTimes([app.formatTime(document.length, document.sampleRate)]);

  function createRow(click: DiagnosticProblem): HTMLTableRowElement {
    const { id, start, level, db } = click;
    const number = removal.list.indexOf(click) + 1;
    const isChosen = removal.chosen.has(id);
    // Sets the attribute instead of the property, since redraws compare rows by their attributes.
    const tick = buildElement('input', {
      type: 'checkbox',
      tabindex: -1,
      defaultChecked: isChosen,
      disabled: job.running,
      'aria-label': `Repair click ${number}`,
    });
    const strength = level >= maxStrength ? `${maxStrength}+` : String(Math.round(level));
    return buildElement(
      'tr',
      { tabindex: click === selection.current ? 0 : -1, 'aria-selected': String(isChosen) },
      buildElement('td', tick),
      buildElement('td.number', number),
      buildElement('td.number', app.formatTime(start, document.sampleRate)),
      buildElement('td', problemChannelsText(click, document.channelCount)),
      buildElement('td.number', `${Math.round(db!)} dB`),
      buildElement('td.number', strength),
    );
  }

  function refresh(): void {
    const { list, chosen } = removal;
    selection.items = list;
    all.checked = list.length > 0 && chosen.size === list.length;
    all.indeterminate = chosen.size > 0 && !all.checked;
    all.disabled = job.running || list.length === 0;
    table.show(list, emptyText());
  }

  function emptyText(): string {
    const { scan } = removal;
    if (!scan) return 'Find Clicks lists the clicks and pops in the selection, or the whole file.';
    return scan.clicks.length > 0
      ? 'No clicks pass the Detect curve. Lower it and the list fills again.'
      : 'No clicks found. Lower the Detect curve and scan again.';
  }

  table.body.addEventListener('change', ({ target }) => {
    const click = table.itemAt(target);
    if (click) removal.choose(toggleId(removal.chosen, click.id));
  });
  table.body.addEventListener('keydown', (event) => {
    const click = table.itemAt(event.target);
    if (!click) return;
    const end = { Home: removal.list[0], End: removal.list.at(-1) }[event.key];
    if (end) selection.choose(end);
    else if (event.key === ' ') {
      if (!job.running) removal.choose(toggleId(removal.chosen, click.id));
    } else if (!event.key.startsWith('Arrow') || !selection.handleKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  });
  return { el: table.el, refresh };
}
