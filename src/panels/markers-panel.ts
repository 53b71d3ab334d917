/*
 * Builds the Markers panel: a toolbar with a search field and a type filter above a table of the
 * active document's markers. All state flows through draw, which filters and sorts the markers,
 * takes over the app's selection and updates the rows and buttons. Edits and commands don't touch
 * the table's data but change the document or the app's selection, and the panel then draws again.
 * Events from outside use redraw, which is made for drawing around an open text field, while code
 * that needs the new rows at once calls draw itself.
 */
import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import { type Marker, type MarkerType, markerTypes } from '../core/documents/markers';
import { setPressed, updateShortcutLabel } from '../core/shell/command-buttons';
import { buildElement } from '../core/ui/element';
import { buildIconButton } from '../core/ui/icon-button';
import type { IconName } from '../core/ui/icons';
import { openContextMenu } from '../core/ui/menu';
import { buildMenuButton } from '../core/ui/menu-button';
import { buildMenuItems, type MenuEntry } from '../core/ui/menu-items';
import { buildSearchField } from '../core/ui/search-field';
import { editCell } from '../core/ui/table/cell-editor';
import { VirtualTable } from '../core/ui/table/virtual-table';
import { isTouchOnly } from '../core/ui/touch-only';
import { selectedMarkerIds, selectMarkers } from '../timeline/marker-selection';
import { goToMarker } from './go-to-marker';
import { batchAction, commandAction, type MarkerAction, playlistAction } from './marker-actions';
import { changeMarkerField } from './marker-editing';
import { createMarkerRow, markerFieldText } from './marker-rows';
import { filterMarkerList, type MarkerColumn, markerListColumns } from './marker-table';
import { redrawOnMarkerChange } from './redraw-on-marker-change';
import './markers-panel.css';
import { redrawBetweenTyping } from '../core/ui/table/redraw-between-typing';
import { RowSelection } from '../core/ui/table/row-selection';
import { type Sort, SortHeaders } from '../core/ui/table/sorting';

/** A table of the active document's markers, which can be searched, selected and edited. */
export function createMarkersPanel(app: App): PanelInstance {
  let listed: readonly Marker[] = [];
  let sort: Sort<MarkerColumn> = { col: 'start', dir: 1 };
  /** The shown types. Null: all. */
  let types: ReadonlySet<MarkerType> | null = null;

  // These functions build a new action at each call, so it applies to the rows selected at that
  // time. They read `selection`, which is declared further down, so they must not be called before
  // that line has run.
  const command = (id: string, label?: string) => () => commandAction(app, id, [...selection.ids], label);
  const addToPlaylist = () => playlistAction(app, app.active, [...selection.ids]);
  const sendToBatch = () => batchAction(app, app.active, [...selection.ids]);
  // The button for adding has to stay first, since draw updates the shortcut in its label by
  // index.
  const buttons = [
    createButton('marker-add', 'Add Cue Marker', command('marker.add')),
    createButton('trash-2', 'Delete Selected Markers', command('marker.deleteSelected')),
    createButton('link', 'Merge Selected Markers', command('marker.merge')),
    createButton('file-audio', 'Export Audio within Range Markers', command('file.exportRanges')),
    createButton('list-plus', 'Add Selected Markers to the Playlist', addToPlaylist, 'Add to Playlist'),
    createButton(
      'layers',
      'Send the audio of the selected range markers (or of all of them) to Batch Process',
      sendToBatch,
      'Send Ranges to Batch Process',
    ),
    createButton('upload', 'Export Markers', command('file.exportMarkers')),
  ];
  const search = buildSearchField('Search markers', () => draw());
  const typeButton = buildMenuButton(
    app,
    'list-filter',
    'Filter by type',
    () => buildMenuItems(app, typeMenu()),
    { title: 'Show Marker Types', menuLabel: 'Marker types' },
  );
  const headers = new SortHeaders(markerListColumns, (chosen) => {
    sort = chosen;
    draw();
  });
  const table = new VirtualTable<Marker>({
    label: 'Markers',
    multiselectable: true,
    // An edit replaces the marker object but keeps its id, so the id is what ties a row to its
    // marker.
    keyOf: ({ id }) => id,
    createRow,
    // The values that a row is drawn from. The sample rate is one of them because the same frames
    // are a different time at another rate. The last two decide `ariaSelected` and `tabIndex` in
    // createRow.
    dependenciesOf: (marker) => [
      marker,
      app.active?.sampleRate,
      selection.ids.has(marker.id),
      marker === selection.current,
    ],
  });
  table.setColumns([...headers.cells.values()]);
  const selection: RowSelection<Marker> = new RowSelection(table, (reached, { extend, toggle } = {}) => {
    // Only a plain choice goes to the marker. Extending or toggling the selection leaves the
    // position alone.
    if (reached && !extend && !toggle) goToMarker(app.active!, reached);
    selectMarkers(app, selection.ids);
    draw();
  });
  const { redraw, show, hide } = redrawBetweenTyping(table.body, draw);

  function draw(): void {
    const { length = 0, state } = app.active ?? {};
    // Without an open file, the list is empty and the length is 0.
    listed = filterMarkerList(state?.markers ?? [], search.input.value, types, sort);
    // The selection works on the listed rows in their shown order, so it needs the new list after
    // each search, filter or sort.
    selection.items = listed;
    // The app holds the selection, since the waveform view changes it too. The table only has a
    // copy, renewed here.
    selection.ids = new Set(selectedMarkerIds(app));
    headers.show(sort);
    // An edit can't set a time beyond the end of the file, so the file's length serves as the
    // sample for the column width.
    table.fitTimes([app.formatTime(length)]);
    table.show(listed, emptyText());
    setPressed(typeButton, types !== null);
    // Asks each action again, since whether it can run depends on the selection and the document.
    for (const { el, action } of buttons) el.disabled = !action().enabled;
    updateShortcutLabel(app, buttons[0].el, 'Add Cue Marker', 'marker.add');
  }

  function emptyText(): string {
    if (!app.active) return 'No file open';
    // Trimmed as in filterMarkerList: a query of spaces hides nothing, so it must not be reported
    // as a filter.
    const filtered = types !== null || search.input.value.trim() !== '';
    // Devices with touch only get the text without a key, "Add one at the playhead."
    const key = !isTouchOnly() && app.commands.shortcutLabel('marker.add');
    const instruction = key ? `Press ${key} to add` : 'Add';
    return filtered ? 'No matching markers' : `No markers. ${instruction} one at the playhead.`;
  }

  function createRow(marker: Marker): HTMLTableRowElement {
    const row = createMarkerRow(app, marker);
    row.ariaSelected = String(selection.ids.has(marker.id));
    // Tab reaches only the current row.
    row.tabIndex = marker === selection.current ? 0 : -1;
    return row;
  }

  function edit(marker: Marker, cell: HTMLElement | null | undefined): void {
    const column = cell?.dataset.column as MarkerColumn | undefined;
    // Another document may be active when the typing ends.
    const edited = app.active!;
    // Undefined for the type, whose cell has no `data-column`, and null for the end and duration
    // of a point. An empty name or description is still a string and can be edited, so the check
    // below must not be for a truthy text. A cell that already contains an input is left alone.
    const text = column && markerFieldText(app, marker, column);
    if (typeof text !== 'string' || cell!.querySelector('input')) return;
    const { label } = markerListColumns.find(({ id }) => id === column)!;
    // `typed` is null if there is nothing to apply. `press` is the key that ended the typing;
    // without one, the focus is not moved. The result is true only if Tab opened the next field,
    // and Shift+Tab doesn't open one.
    editCell(cell!, `${label} of ${marker.name || 'marker'}`, text, (typed, press) => {
      if (typed !== null) changeMarkerField(app, edited, marker, column!, typed);
      redraw();
      if (!press) return false;
      // Must come before editNext, which finds the marker through the focused row.
      focusAfterEdit(marker);
      return press.key === 'Tab' && !press.shiftKey && editNext(column!);
    });
  }

  /**
   * Edits the next field of the focused marker. Returns false if that is the select of types, which gets the focus
   * anyway.
   */
  function editNext(column: MarkerColumn): boolean {
    // Looks the marker up again, since the edit has replaced the object. There is none if the row
    // has left the list, for example because its new name doesn't match the search.
    const row = document.activeElement!;
    const marker = table.itemAt(row);
    if (!marker) return false;
    const cells = [...row.querySelectorAll('td')];
    const at = cells.findIndex(({ dataset }) => dataset.column === column);
    // Skips empty cells. After the start of a point, the end and duration are empty, so this finds
    // the type, whose options count as text. The call to edit then does nothing, and the missing
    // input makes the result false.
    const next = cells.slice(at + 1).find((cell) => cell.textContent);
    edit(marker, next);
    return Boolean(next?.querySelector('input'));
  }

  function focusAfterEdit(marker: Marker): void {
    // The edit may have moved the row, such as a new start in a list sorted by start, so the rows
    // have to be current before one gets the focus.
    draw();
    table.focus(marker);
  }

  function handleKey(event: KeyboardEvent): void {
    const { key, target } = event;
    // Space is for playback.
    if (key === ' ' || (target as Element).matches('select')) return;
    const marker = table.itemAt(target);
    if (marker && (key === 'Enter' || key === 'F2')) {
      edit(marker, (target as HTMLElement).querySelector<HTMLElement>('[data-column=name]'));
    } else if (key === 'Delete' || key === 'Backspace') {
      // Deletes the whole selection, not just the focused row.
      command('marker.deleteSelected')().run();
    } else if (!selection.handleKey(event)) {
      // Unused keys pass on to other handlers. Used ones are stopped below, so that no handler
      // further up acts on them as well.
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }

  function openMenu(event: MouseEvent): void {
    const marker = table.itemAt(event.target);
    if (!marker) return;
    // A row that is already selected keeps the selection, so that the menu applies to all selected
    // markers.
    event.preventDefault();
    // On a Mac, Control with a click opens the context menu, and must not extend the selection.
    if (!selection.ids.has(marker.id)) selection.choose(marker);
    // Built after the choice above, since the actions take their ids from the selection now.
    const items = [
      command('marker.rename', 'Edit Marker...')(),
      command('marker.merge')(),
      command('marker.convertRange')(),
      '-',
      addToPlaylist(),
      sendToBatch(),
      command('file.exportRanges')(),
      '-',
      command('marker.deleteSelected')(),
    ];
    openContextMenu(app, items, event.clientX, event.clientY, 'Marker');
  }

  function typeMenu(): MenuEntry[] {
    const all = markerTypes.map(({ id }) => id);
    const show = (shown: ReadonlySet<MarkerType> | null) => {
      types = shown;
      draw();
    };
    const items = markerTypes.map(({ id, label }) => ({
      label,
      checked: !types || types.has(id),
      run() {
        // No filter counts as all types. With types A, B and C, choosing B leaves A and C, and
        // choosing B again completes the set, which is stored as null. The last type can be hidden
        // too, which leaves an empty list.
        const shown = new Set(types ?? all);
        if (!shown.delete(id)) shown.add(id);
        show(shown.size === all.length ? null : shown);
      },
    }));
    return [...items, '-', { label: 'Show All Types', enabled: types !== null, run: () => show(null) }];
  }

  table.body.addEventListener('dblclick', ({ target }) => {
    const marker = table.itemAt(target);
    if (marker) edit(marker, (target as Element).closest('td'));
  });
  table.body.addEventListener('change', ({ target }) => {
    const marker = table.itemAt(target);
    // Text fields send this event as well, but their text is applied by edit.
    if (!marker || !(target instanceof HTMLSelectElement)) return;
    changeMarkerField(app, app.active!, marker, 'type', target.value);
    // Moves the focus from the select to the row, where the keys of the table work again.
    focusAfterEdit(marker);
  });
  table.body.addEventListener('keydown', handleKey);
  table.body.addEventListener('contextmenu', openMenu);
  app.on('active', () => {
    // The selected rows belong to the previous document.
    selection.reset();
    redraw();
  });
  app.on('marker-selection', redraw);
  // The label of the first button and the text of the empty list contain a shortcut.
  app.on('prefs', (key) => key === 'shortcuts' && redraw());
  redrawOnMarkerChange(app, table, redraw);
  const toolbar = buildElement(
    'div.toolbar',
    buttons.map(({ el }) => el),
    buildElement('div.marker-filter', search.el, typeButton),
  );
  const el = buildElement('div.markers-panel.table-panel', toolbar, table.el);
  return { el, show, hide };
}

/** A button for an action. `action` is called each time, since it depends on the selection. */
function createButton(icon: IconName, title: string, action: () => MarkerAction, label = title) {
  // The action is returned with the element, so that draw can ask whether to enable the button.
  return { el: buildIconButton(icon, label, { title, onclick: () => action().run() }), action };
}
