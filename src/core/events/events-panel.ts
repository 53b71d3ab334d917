import type { App } from '../app';
import type { PanelInstance } from '../dock/panel';
import { localClock } from '../local-time';
import { buildButton } from '../ui/button';
import { buildElement } from '../ui/element';
import { redrawWhileShown } from '../ui/frames';
import { createIcon } from '../ui/icons';
import { type EventColumn, type EventEntry, eventTypes, type SortDirection, sortEvents } from './event-log';
import './events-panel.css';

const columns: readonly [id: EventColumn, label: string][] = [
  ['type', 'Type'],
  ['time', 'Time'],
  ['name', 'Name'],
  ['event', 'Event'],
];

export interface EventsPanel extends PanelInstance {
  readonly hasSelection: boolean;
  deleteSelected(): void;
}

/** The event log as a table that can be sorted and cleared. */
export function createEventsPanel(app: App): EventsPanel {
  const log = app.eventLog!;
  let sort: { column: EventColumn; direction: SortDirection } = { column: 'time', direction: 'asc' };
  let order: readonly EventEntry[] = [];
  let selection = new Set<number>();
  let anchor: number | null = null;

  const headers = columns.map(([column, label]) =>
    buildElement('th', { scope: 'col' }, [
      buildElement('button', { type: 'button', onclick: () => sortBy(column) }, label),
    ]),
  );
  const rows = buildElement('tbody', { onclick: clickRow, onkeydown: handleKey });
  const deleteButton = buildButton('Delete', deleteSelected, { icon: 'trash-2' });
  const clearButton = buildButton('Clear All', () => log.clear());
  const table = buildElement(
    'table.table.events-table',
    { role: 'grid', 'aria-label': 'Events', 'aria-multiselectable': 'true' },
    buildElement('thead', buildElement('tr', headers)),
    rows,
  );
  const { redraw, show, hide } = redrawWhileShown(draw);
  log.on('change', redraw);

  function draw(): void {
    order = sortEvents(log.entries, sort.column, sort.direction);
    selection = new Set(order.map(({ id }) => id).filter((id) => selection.has(id)));
    headers.forEach((header, i) => {
      const sorted = columns[i][0] === sort.column;
      const ascending = sort.direction === 'asc';
      header.ariaSort = sorted ? (ascending ? 'ascending' : 'descending') : null;
      header.firstChild!.textContent = columns[i][1] + (sorted ? (ascending ? ' ↑' : ' ↓') : '');
    });
    const hadFocus = rows.contains(document.activeElement);
    rows.replaceChildren(...(order.length > 0 ? order.map(createRow) : [emptyRow()]));
    showSelection();
    if (hadFocus) focusRow();
  }

  function createRow({ id, type, time, name, message }: EventEntry): HTMLElement {
    const { label, icon } = eventTypes.find((known) => known.id === type)!;
    return buildElement('tr', { dataset: { id: String(id) }, class: `event-${type}` }, [
      buildElement('td', createIcon(icon, 14), label),
      buildElement('td', { title: new Date(time).toLocaleString() }, formatEventTime(time)),
      buildElement('td', { title: name }, name),
      buildElement('td', { title: message }, message),
    ]);
  }

  function showSelection(): void {
    const current = order.find(({ id }) => selection.has(id)) ?? order[0];
    for (const row of rows.rows) {
      const id = Number(row.dataset.id);
      row.ariaSelected = String(selection.has(id));
      row.tabIndex = id === current?.id ? 0 : -1;
    }
    deleteButton.disabled = selection.size === 0;
    clearButton.disabled = order.length === 0;
  }

  function focusRow(id = order.find((entry) => selection.has(entry.id))?.id): void {
    const row = rows.querySelector<HTMLElement>(id === undefined ? '[tabindex="0"]' : `[data-id="${id}"]`);
    row?.focus();
    row?.scrollIntoView({ block: 'nearest' });
  }

  function sortBy(column: EventColumn): void {
    const again = column === sort.column && sort.direction === 'asc';
    sort = { column, direction: again ? 'desc' : 'asc' };
    draw();
  }

  function clickRow(event: MouseEvent): void {
    const id = Number((event.target as Element).closest<HTMLElement>('tr')?.dataset.id);
    if (!id) return;
    const add = event.ctrlKey || event.metaKey;
    if (event.shiftKey && anchor !== null) selectRange(anchor, id, add);
    else if (add) selection.delete(id) || selection.add(id);
    else selection = new Set([id]);
    if (!event.shiftKey || anchor === null) anchor = id;
    showSelection();
    focusRow(id);
  }

  function selectRange(from: number, to: number, add: boolean): void {
    const ends = [from, to].map((id) => order.findIndex((entry) => entry.id === id));
    const range = order.slice(Math.min(...ends), Math.max(...ends) + 1).map(({ id }) => id);
    selection = new Set([...(add ? selection : []), ...range]);
  }

  function handleKey(event: KeyboardEvent): void {
    const row = (event.target as Element).closest<HTMLElement>('tr');
    const at = order.findIndex(({ id }) => id === Number(row?.dataset.id));
    const targets: Record<string, number> = {
      ArrowDown: Math.min(order.length - 1, at + 1),
      ArrowUp: Math.max(0, at - 1),
      Home: 0,
      End: order.length - 1,
    };
    if (at < 0) return;
    if (Object.hasOwn(targets, event.key)) {
      const { id } = order[targets[event.key]];
      if (event.shiftKey && anchor !== null) selectRange(anchor, id, false);
      else selection = new Set([(anchor = id)]);
      showSelection();
      focusRow(id);
    } else if (event.key === 'Delete' || event.key === 'Backspace') {
      deleteSelected();
    } else if (event.key.toLowerCase() === 'a' && (event.ctrlKey || event.metaKey)) {
      selection = new Set(order.map(({ id }) => id));
      showSelection();
    } else {
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }

  /** Selects what stands next to the deleted rows, so that the keyboard can go on from there. */
  function deleteSelected(): void {
    if (selection.size === 0) return;
    const last = order.findLastIndex(({ id }) => selection.has(id));
    const unselected = ({ id }: EventEntry) => !selection.has(id);
    const next = order.slice(last + 1).find(unselected) ?? order.slice(0, last).findLast(unselected);
    log.remove(selection);
    selection = new Set(next ? [next.id] : []);
    anchor = next?.id ?? null;
    draw();
    focusRow();
  }

  return {
    el: buildElement(
      'div.events-panel',
      buildElement('div.events-layout', [
        buildElement('div.events-scroll', table),
        buildElement('div.events-actions', deleteButton, clearButton),
      ]),
    ),
    show,
    hide,
    deleteSelected,
    get hasSelection() {
      return selection.size > 0;
    },
  };
}

function emptyRow(): HTMLElement {
  const text = 'No events. Errors and warnings appear here as they happen.';
  return buildElement('tr', buildElement('td.no-events', { colSpan: columns.length }, text));
}

/** The time of day, after the date when it is not today. */
export function formatEventTime(time: number, now = Date.now()): string {
  const date = new Date(time);
  const clock = localClock(date);
  const today = date.toDateString() === new Date(now).toDateString();
  return today ? clock : `${date.toLocaleDateString()} ${clock}`;
}
