import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { normalizeForSearch } from '../../core/file-names';
import { activeSession, isSession } from '../../core/session';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { activatesRow, keepSpaceForPlayback } from '../../core/ui/list-keys';
import { buildMenuButton } from '../../core/ui/menu-button';
import { buildSearchField } from '../../core/ui/search-field';
import { rowForArrowKey } from '../../core/ui/table/row-selection';
import type { SessionDocument } from '../../session/document';
import type { Track } from '../../session/records';
import { trackVisibilityMenu } from '../commands/menus';
import './tracks-panel.css';

/** Lists the tracks of the session, with a button each that shows or hides the track. */
export function createTracksPanel(app: App): PanelInstance {
  const showAll = buildIconButton('eye', 'Show All Tracks', {
    onclick: () => app.commands.run('mt.showAll'),
  });
  const visibility = buildMenuButton(app, 'ellipsis', 'Track Visibility', trackVisibilityMenu);
  const search = buildSearchField('Search tracks', () => draw());
  const toolbar = buildElement('div.toolbar', [showAll, visibility, search.el]);
  const list = buildElement('div.list', { role: 'listbox', 'aria-label': 'Tracks' });
  const emptyState = createEmptyState(app);
  const { redraw, show, hide } = redrawWhileShown(draw);

  /**
   * The data from which the rows were created. A change of the selection keeps the rows, or the second click of a
   * double-click would miss its row.
   */
  let drawnInputs: unknown[] = [];
  /** The track id of the row that has the keyboard focus: the selected track, or a hidden one. */
  let currentRow: string | null = null;
  let selected: string | null = null;

  function draw(): void {
    const session = activeSession(app);
    toolbar.hidden = !session;
    list.hidden = !session;
    emptyState.hidden = Boolean(session);
    if (!session) {
      list.replaceChildren();
      drawnInputs = [];
      return;
    }
    showAll.disabled = !app.commands.isEnabled('mt.showAll');
    const query = normalizeForSearch(search.input.value.trim());
    const inputs = [session, session.state.tracks, query];
    const hadFocus = list.contains(document.activeElement);
    if (inputs.some((part, i) => part !== drawnInputs[i])) fillList(session, query);
    drawnInputs = inputs;
    if (session.selectedTrack !== selected) {
      selected = session.selectedTrack;
      // Hiding a track selects another one, but the focus stays, so that the same key can show it again.
      const keepsRow = hadFocus && session.state.tracks.some(({ id, hidden }) => id === currentRow && hidden);
      if (!keepsRow) currentRow = selected;
    }
    showCurrent(hadFocus);
  }

  function fillList(session: SessionDocument, query: string): void {
    const tracks = session.state.tracks.filter(({ name }) => normalizeForSearch(name).includes(query));
    const emptyText = query ? 'No matching tracks' : 'This session has no tracks';
    list.replaceChildren(
      ...(tracks.length > 0
        ? tracks.map((track) => createRow(session, track))
        : [buildElement('p.empty-state', emptyText)]),
    );
  }

  function showCurrent(focus: boolean): void {
    const rows = [...list.querySelectorAll<HTMLElement>('[role=option]')];
    const focusable = rows.find((row) => row.dataset.id === currentRow) ?? rows[0];
    for (const row of rows) {
      row.ariaSelected = String(row.dataset.id === selected);
      row.tabIndex = row === focusable ? 0 : -1;
    }
    if (focus) focusable?.focus();
  }

  /** Focuses a row, and selects its track unless that is hidden: edits there would be invisible. */
  function activateRow(session: SessionDocument, { id, hidden }: Track): void {
    currentRow = id;
    if (!hidden) session.selectTrack(id);
    showCurrent(true);
  }

  function createRow(session: SessionDocument, track: Track): HTMLElement {
    const { id, name, hidden, type, color } = track;
    const toggle = () => app.commands.run('mt.toggleTrackVisibility', { id });
    const eye = buildIconButton(hidden ? 'eye-off' : 'eye', `${hidden ? 'Show' : 'Hide'} ${name}`, {
      title: hidden ? 'Show Track' : 'Hide Track',
      tabIndex: -1,
      'aria-pressed': String(!hidden),
      onclick(event: MouseEvent) {
        event.stopPropagation();
        toggle();
      },
    });
    return buildElement(
      hidden ? 'div.hidden-track' : 'div',
      {
        role: 'option',
        // Otherwise, screen readers would also read the name of its button.
        ariaLabel: hidden ? `${name} (hidden)` : name,
        dataset: { id },
        onclick: () => activateRow(session, track),
        ondblclick: () => app.commands.run('mt.renameTrack', { id }),
        onkeydown: (event: KeyboardEvent) => handleKey(event, id, toggle),
      },
      eye,
      buildElement('span.track-colour', { style: { backgroundColor: color } }),
      createIcon(type === 'bus' ? 'track-bus' : 'audio-lines', 14),
      buildElement('span.track-name', { translate: 'no' }, name),
    );
  }

  function handleKey(event: KeyboardEvent, id: string, toggle: () => void): void {
    const next = rowForArrowKey(event.key, [...list.children], event.currentTarget);
    if (event.key === 'F2') app.commands.run('mt.renameTrack', { id });
    else if (activatesRow(list, event)) toggle();
    else if (next) (next as HTMLElement).click();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  keepSpaceForPlayback(list);
  app.on('active', redraw);
  app.on('doc-change', (document, { kind }) => {
    const isRelevant = ['edit', 'history', 'clip-selection', 'selection'].includes(kind);
    if (document === app.active && isRelevant) redraw();
  });
  return {
    el: buildElement('div.tracks-panel', toolbar, list, emptyState),
    show,
    hide() {
      hide();
      // Otherwise the hidden rows would keep a closed session in memory.
      list.replaceChildren();
      drawnInputs = [];
    },
  };
}

function createEmptyState(app: App): HTMLElement {
  const open = () => {
    const session = app.documents.some(isSession);
    return app.commands.run(session ? 'view.multitrack' : 'file.newSession');
  };
  return buildElement('div.empty-state', [
    buildElement('p', 'The Tracks panel lists the tracks of a multitrack session.'),
    buildElement(
      'button.button',
      { type: 'button', onclick: open },
      createIcon('mode-multitrack'),
      'Open Multitrack Session',
    ),
  ]);
}
