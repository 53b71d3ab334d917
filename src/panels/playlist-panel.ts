import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import type { Marker } from '../core/documents/markers';
import { setPressed } from '../core/shell/command-buttons';
import { redrawWhileShown } from '../core/ui/animation-frames';
import { buildElement } from '../core/ui/element';
import { buildIconButton } from '../core/ui/icon-button';
import { createIcon } from '../core/ui/icons';
import type { MenuEntry } from '../core/ui/menu-items';
import { buildColumnHead, VirtualTable } from '../core/ui/table/virtual-table';
import { stopTypingKeys } from '../core/ui/text-keys';
import { selectedMarkerIds } from '../timeline/marker-selection';
import {
  appendToPlaylist,
  clampLoops,
  entryDuration,
  markerRanges,
  moveEntries,
  type PlaylistEntry,
  playlistOf,
  playlistPasses,
  setPlaylist,
} from './playlist';
import { redrawOnMarkerChange } from './redraw-on-marker-change';
import './playlist-panel.css';
import { RowSelection } from '../core/ui/table/row-selection';
import { PlaylistPlayer } from './playlist-player';
import { createPlaylistRow } from './playlist-rows';

export interface PlaylistPanel extends PanelInstance {
  menu(): MenuEntry[];
}

/** The playlist of the active document: markers in any order, each with a number of loops. */
export function createPlaylistPanel(app: App): PlaylistPanel {
  const player = (app.playlistPlayer ??= new PlaylistPlayer(app));
  let entries: readonly PlaylistEntry[] = [];
  let markers = new Map<string, Marker>();
  let ranges = markerRanges([], 0);

  const playButton = buildIconButton('transport-play', '', { onclick: playOrStop });
  const addButton = buildIconButton('plus', 'Add Selected Markers', { onclick: addSelectedMarkers });
  const addRangesButton = buildIconButton('bookmark-plus', 'Add All Range Markers', { onclick: addRanges });
  const removeButton = buildIconButton('trash-2', 'Remove from Playlist', { onclick: removeSelected });
  const upButton = buildIconButton('chevron-up', 'Move Up', { onclick: () => move(-1) });
  const downButton = buildIconButton('chevron-down', 'Move Down', { onclick: () => move(1) });
  const total = buildElement('output', { translate: 'no' });
  const table = new VirtualTable<PlaylistEntry>({
    label: 'Playlist',
    multiselectable: true,
    keyOf: ({ id }) => id,
    createRow,
    dependenciesOf: (entry) => [
      entry,
      markers.get(entry.markerId),
      entryDuration(entry, ranges),
      app.active?.sampleRate,
      isPlaying(entry),
      selection.ids.has(entry.id),
      entry === selection.current,
    ],
  });
  table.setColumns([
    buildColumnHead('Name'),
    buildColumnHead('Loops', { width: '56px' }),
    buildColumnHead('Duration', { width: 'var(--time-width)', isNumber: true }),
  ]);
  const { redraw, show, hide } = redrawWhileShown(draw);
  const selection: RowSelection<PlaylistEntry> = new RowSelection(table, draw);

  function draw(): void {
    const { active } = app;
    const list = active?.state?.markers ?? [];
    entries = active ? playlistOf(active) : [];
    markers = new Map(list.map((marker) => [marker.id, marker]));
    ranges = markerRanges(list, active?.length ?? 0);
    selection.items = entries;
    const frames = entries.reduce((sum, entry) => sum + entryDuration(entry, ranges), 0);
    total.textContent = active && app.formatLength(frames);
    table.fitTimes([total.textContent ?? '']);
    table.show(entries, emptyText());
    drawButtons(frames > 0);
  }

  function drawButtons(canPlay: boolean): void {
    const { running } = player;
    const label = running ? 'Stop Playlist' : 'Play from Selected Entry';
    playButton.title = playButton.ariaLabel = label;
    playButton.replaceChildren(createIcon(running ? 'transport-stop' : 'transport-play'));
    playButton.disabled = !running && !canPlay;
    setPressed(playButton, running);
    addButton.disabled = markers.size === 0;
    addRangesButton.disabled = rangeMarkers().length === 0;
    removeButton.disabled = selection.ids.size === 0;
    upButton.disabled = selection.ids.size === 0 || selection.ids.has(entries[0].id);
    downButton.disabled = selection.ids.size === 0 || selection.ids.has(entries.at(-1)!.id);
  }

  function emptyText(): string {
    if (!app.active) return 'No file open';
    return markers.size > 0
      ? 'Select markers in the Markers panel and add them here, or add all range markers.'
      : 'This file has no markers. Add range markers to build a playlist.';
  }

  function createRow(entry: PlaylistEntry): HTMLTableRowElement {
    const row = createPlaylistRow(app, entry, {
      marker: markers.get(entry.markerId),
      frames: entryDuration(entry, ranges),
      playing: isPlaying(entry),
    });
    row.ariaSelected = String(selection.ids.has(entry.id));
    row.tabIndex = entry === selection.current ? 0 : -1;
    return row;
  }

  function isPlaying({ id }: PlaylistEntry): boolean {
    return id === player.current?.entryId;
  }

  function rangeMarkers(): Marker[] {
    return [...markers.values()].filter(({ duration }) => duration > 0);
  }

  function change(changed: readonly PlaylistEntry[]): void {
    if (!app.active) return;
    setPlaylist(app.active, changed);
    draw();
  }

  function add(markerIds: readonly string[]): void {
    change(appendToPlaylist(entries, markerIds));
  }

  function addSelectedMarkers(): void {
    const chosen = selectedMarkerIds(app);
    if (chosen.length > 0) add(chosen);
    else app.notify('Select markers in the Markers panel first.');
  }

  function addRanges(): void {
    add(rangeMarkers().map(({ id }) => id));
  }

  function removeSelected(): void {
    const at = entries.findIndex(({ id }) => selection.ids.has(id));
    if (at < 0) return;
    change(entries.filter(({ id }) => !selection.ids.has(id)));
    const next = entries[at] ?? entries.at(-1);
    if (next) selection.choose(next);
  }

  function move(direction: -1 | 1): void {
    change(moveEntries(entries, selection.ids, direction));
  }

  function playOrStop(): void {
    if (player.running) player.stop();
    else play();
  }

  function play(): void {
    const first = Math.max(
      0,
      entries.findIndex(({ id }) => selection.ids.has(id)),
    );
    const starts = app.active && player.start(app.active, playlistPasses(entries.slice(first), ranges));
    if (!starts) app.notify('The playlist has nothing to play.');
  }

  function handleKey(event: KeyboardEvent): void {
    if (isField(event.target)) {
      stopTypingKeys(event);
      return;
    }
    // Space is for playback.
    if (event.key === ' ') return;
    if (event.key === 'Enter') playOrStop();
    else if (event.key === 'Delete' || event.key === 'Backspace') removeSelected();
    else if (!selection.handleKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function changeLoops({ target }: Event): void {
    const field = target as HTMLInputElement;
    const entry = table.itemAt(field)!;
    const loops = clampLoops(field.valueAsNumber);
    field.value = field.defaultValue = String(loops);
    change(entries.map((other) => (other.id === entry.id ? { ...other, loops } : other)));
  }

  function menu(): MenuEntry[] {
    const item = (button: HTMLButtonElement, run: () => void, label = button.ariaLabel!): MenuEntry => ({
      label,
      enabled: !button.disabled,
      run,
    });
    return [
      item(playButton, playOrStop),
      '-',
      item(addButton, addSelectedMarkers),
      item(addRangesButton, addRanges),
      '-',
      item(removeButton, removeSelected, 'Remove Selected Entries'),
      { label: 'Clear Playlist', enabled: entries.length > 0, run: () => change([]) },
    ];
  }

  table.body.addEventListener('dblclick', ({ target }) => {
    const entry = table.itemAt(target);
    if (!entry || isField(target)) return;
    selection.choose(entry);
    play();
  });
  table.body.addEventListener('keydown', handleKey);
  table.body.addEventListener('change', changeLoops);
  player.on('change', redraw);
  app.on('active', () => {
    selection.reset();
    redraw();
  });
  app.on('playlist', redraw);
  redrawOnMarkerChange(app, table, redraw);
  const editButtons = [addButton, addRangesButton, removeButton, upButton, downButton];
  const toolbar = buildElement('div.toolbar', playButton, buildElement('span.spacer'), editButtons);
  const footer = buildElement('div.toolbar', 'Total Duration:', total);
  const el = buildElement('div.playlist-panel.table-panel', toolbar, table.el, footer);
  return { el, show, hide, menu };
}

function isField(target: EventTarget | null): boolean {
  return target instanceof HTMLInputElement;
}
