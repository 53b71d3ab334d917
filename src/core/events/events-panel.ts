import type { App } from '../app';
import type { PanelInstance } from '../dock/panel';
import { formatLocalTime } from '../local-time';
import { redrawWhileShown } from '../ui/animation-frames';
import { buildButton } from '../ui/button';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import { RowSelection } from '../ui/table/row-selection';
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

/** The event log as a sortable table. */
export function createEventsPanel(app: App): EventsPanel {
  const log = app.eventLog!;
  let sort: { column: EventColumn; direction: SortDirection } = { column: 'time', direction: 'asc' };
  let order: readonly EventEntry[] = [];

  const headers = columns.map(([column, label]) =>
    buildElement('th', { scope: 'col' }, [
      buildElement('button', { type: 'button', onclick: () => sortBy(column) }, label),
    ]),
  );
  const rows = buildElement('tbody', { onkeydown: handleKey });
  const deleteButton = buildButton('Delete', deleteSelected, { icon: 'trash-2' });
  const clearButton = buildButton('Clear All', () => log.clear());
  const table = buildElement(
    'table.table.events-table',
    { role: 'grid', 'aria-label': 'Events', 'aria-multiselectable': 'true' },
    buildElement('thead', buildElement('tr', headers)),
    rows,
  );
  const itemAt = (target: EventTarget | null) => {
    const row = (target as Element).closest<HTMLElement>('tr');
    return order.find(({ id }) => id === Number(row?.dataset.id));
  };
  const selection = new RowSelection<EventEntry>({ body: rows, itemAt, focus: focusRow }, showSelection);
  const { redraw, show, hide } = redrawWhileShown(draw);
  log.on('change', redraw);

  function draw(): void {
    order = sortEvents(log.entries, sort.column, sort.direction);
    selection.items = order;
    headers.forEach((header, i) => {
      const sorted = columns[i][0] === sort.column;
      const ascending = sort.direction === 'asc';
      header.ariaSort = sorted ? (ascending ? 'ascending' : 'descending') : null;
      header.firstChild!.textContent = columns[i][1] + (sorted ? (ascending ? ' ↑' : ' ↓') : '');
    });
    const hadFocus = rows.contains(document.activeElement);
    rows.replaceChildren(...(order.length > 0 ? order.map(createRow) : [emptyRow()]));
    showSelection();
    if (hadFocus && selection.current) focusRow(selection.current);
  }

  function createRow({ id, type, time, name, message }: EventEntry): HTMLElement {
    const { label, icon } = eventTypes.find((known) => known.id === type)!;
    return buildElement('tr', { dataset: { id: String(id) }, class: `event-${type}` }, [
      buildElement('td', createIcon(icon, 14), label),
      buildElement('td', { title: new Date(time).toLocaleString() }, formatEventTime(time)),
      buildElement('td', { title: name, translate: 'no' }, name),
      buildElement('td', { title: message }, message),
    ]);
  }

  function showSelection(): void {
    for (const row of rows.rows) {
      const id = Number(row.dataset.id);
      row.ariaSelected = String(selection.ids.has(id));
      row.tabIndex = id === selection.current?.id ? 0 : -1;
    }
    deleteButton.disabled = selection.ids.size === 0;
    clearButton.disabled = order.length === 0;
  }

  function focusRow({ id }: EventEntry): void {
    const row = rows.querySelector<HTMLElement>(`[data-id="${id}"]`);
    row?.focus();
    row?.scrollIntoView({ block: 'nearest' });
  }

  function sortBy(column: EventColumn): void {
    const again = column === sort.column && sort.direction === 'asc';
    sort = { column, direction: again ? 'desc' : 'asc' };
    draw();
  }

  function handleKey(event: KeyboardEvent): void {
    const { key, shiftKey: extend } = event;
    if (!itemAt(event.target)) return;
    if (key === 'Home') selection.choose(order[0], { extend });
    else if (key === 'End') selection.choose(order.at(-1)!, { extend });
    else if (key === 'Delete' || key === 'Backspace') deleteSelected();
    else if (key === ' ' || !selection.handleKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** Deletes the selected events and selects the next one, for the keyboard. */
  function deleteSelected(): void {
    const { ids } = selection;
    if (ids.size === 0) return;
    const last = order.findLastIndex(({ id }) => ids.has(id));
    const stays = ({ id }: EventEntry) => !ids.has(id);
    const next = order.slice(last + 1).find(stays) ?? order.slice(0, last).findLast(stays);
    log.remove(ids);
    draw();
    if (next) selection.choose(next);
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
      return selection.ids.size > 0;
    },
  };
}

function emptyRow(): HTMLElement {
  const text = 'No events. Errors and warnings appear here as they happen.';
  return buildElement('tr', buildElement('td.no-events', { colSpan: columns.length }, text));
}

/** Formats the time of day, with the date if that is not today. */
export function formatEventTime(time: number, now = Date.now()): string {
  const date = new Date(time);
  const clock = formatLocalTime(date);
  const today = date.toDateString() === new Date(now).toDateString();
  return today ? clock : `${date.toLocaleDateString()} ${clock}`;
}
