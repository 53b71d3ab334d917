import { arrangeChildren } from '../../core/dock/arrange-children';
import { type ButtonEntry, commandButtonRow, refreshCommandButtons } from '../../core/shell/command-buttons';
import { onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { scrollRowsAtEdges } from '../gestures/gesture';
import { type HeaderMode, TrackHeader } from '../tracks/track-header';
import { TrackStrips } from '../tracks/track-strips';
import type { MultitrackView } from './multitrack-view';
import type { Row } from './rows';

const [minWidth, maxWidth] = [150, 420];
/** The limits for the stored width when a view opens, so that there is space for the lanes. */
const [minInitialWidth, maxInitialWidth] = [170, 320];
const keyStep = 10;

const modes: readonly [mode: HeaderMode, icon: string, label: string][] = [
  ['io', 'track-io', 'Inputs and Outputs'],
  ['fx', 'fx', 'Effects'],
  ['sends', 'corner-down-right', 'Sends'],
  ['eq', 'sliders-horizontal', 'EQ'],
];

const commands: readonly ButtonEntry[] = [
  ['mt.addStereo', 'plus', 'Add Stereo Audio Track', 'mt.addStereo'],
  ['mt.metronome', 'metronome', 'Toggle Metronome', 'mt.metronome'],
  ['edit.snapping', 'magnet', 'Toggle Snapping', 'edit.snapping'],
  ['marker.add', 'marker-add', 'Add Cue Marker', 'marker.add'],
];

/** The track headers, the toolbar above them, and the splitter that sets their width. */
export class HeaderColumn {
  readonly headers = new TrackStrips((track) => {
    const header = new TrackHeader(this.#view, track);
    header.setMode(this.#mode);
    return header;
  });
  readonly #view: MultitrackView;
  readonly #inner = buildElement('div.headers');
  readonly #dropLine = buildElement('div.drop-line', { hidden: true });
  readonly el = buildElement(
    'div.header-column',
    { role: 'group', ariaLabel: 'Tracks' },
    this.#inner,
    this.#dropLine,
  );
  readonly tools: HTMLElement;
  readonly splitter = buildElement('div.splitter', {
    role: 'separator',
    tabIndex: 0,
    ariaLabel: 'Resize track headers',
    'aria-orientation': 'vertical',
  });
  readonly #modeButtons: readonly HTMLButtonElement[];
  readonly #commandButtons: readonly HTMLButtonElement[];
  #width: number;
  #reorder: { readonly id: string; readonly index: number } | null = null;
  #scrollTop = 0;

  constructor(view: MultitrackView) {
    this.#view = view;
    const { app } = view;
    this.#width = Math.min(maxInitialWidth, Math.max(minInitialWidth, app.prefs.get('mtHeaderWidth')));
    this.#modeButtons = modes.map(([mode, icon, label]) =>
      buildIconButton(icon, label, {
        size: 14,
        role: 'radio',
        dataset: { mode },
        onclick: () => app.prefs.set('mtHeaderMode', mode),
      }),
    );
    this.#commandButtons = commandButtonRow(app, commands, { size: 14 }).list;
    this.tools = buildElement(
      'div.head-tools',
      buildElement('div.modes', { role: 'radiogroup', ariaLabel: 'Track controls' }, ...this.#modeButtons),
      ...this.#commandButtons,
    );
    this.el.addEventListener('wheel', (event) => {
      if (!event.defaultPrevented) view.scrollByWheel(event);
    });
    // The browser scrolls the headers by touch, and when a hidden one gets the focus. The lanes follow.
    this.el.addEventListener('scroll', () => {
      const { scrollTop } = this.el;
      if (Math.abs(scrollTop - this.#scrollTop) >= 1) view.setScroll(scrollTop);
    });
    onDrag(this.splitter, (press) => {
      const width = this.#width;
      return {
        move: ({ clientX }) => this.#setWidth(width + clientX - press.clientX),
        revert: () => this.#setWidth(width),
      };
    });
    this.splitter.addEventListener('keydown', (event) => {
      const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
      if (!direction) return;
      event.preventDefault();
      event.stopPropagation();
      this.#setWidth(this.#width + direction * keyStep);
    });
    this.showMode();
  }

  get #mode(): HeaderMode {
    const mode = this.#view.app.prefs.get('mtHeaderMode');
    return modes.find(([known]) => known === mode)?.[0] ?? 'io';
  }

  /** Sets the CSS variable for the column width of the view. */
  applyWidth(): void {
    this.#view.el.style.setProperty('--header-width', `${this.#width}px`);
  }

  showMode(): void {
    for (const button of this.#modeButtons) {
      button.ariaChecked = String(button.dataset.mode === this.#mode);
    }
    for (const header of this.headers) header.setMode(this.#mode);
    this.refreshTools();
  }

  refreshTools(): void {
    refreshCommandButtons(this.#view.app, this.#commandButtons);
  }

  /** Updates the headers to match the rows. */
  sync(rows: readonly Row[]): void {
    const tracks = rows.map(({ track }) => track);
    const headers = this.headers.sync(this.#view.doc, tracks);
    rows.forEach(({ height, autoHeight }, index) => headers[index].setHeight(height, autoHeight));
    arrangeChildren(
      this.#inner,
      headers.map(({ el }) => el),
    );
  }

  scrollTo(y: number): void {
    // Reading the element's `scrollTop` would force a layout.
    if (y === this.#scrollTop) return;
    this.#scrollTop = y;
    this.el.scrollTop = y;
  }

  /** Restores the scroll position, which browsers reset when an element is removed from the page. */
  restoreScroll(): void {
    this.el.scrollTop = this.#scrollTop;
  }

  /** Shows the drop position of a dragged header. */
  showReorder(id: string, clientY: number): void {
    const { top } = this.el.getBoundingClientRect();
    scrollRowsAtEdges(this.#view, clientY - top);
    const { scrollY, rows } = this.#view;
    const y = clientY - top + scrollY;
    const tracks = rows.filter(({ track }) => track.type !== 'master');
    const indexBelow = tracks.findIndex(({ top, total }) => top + total / 2 > y);
    const index = indexBelow < 0 ? tracks.length : indexBelow;
    const last = tracks.at(-1);
    const line = tracks[index]?.top ?? (last ? last.top + last.total : 0);
    this.#dropLine.hidden = false;
    this.#dropLine.style.top = `${line}px`;
    this.#reorder = { id, index };
  }

  /** Returns the new index of the dragged track among all tracks, or null if it doesn't change. */
  endReorder(): { id: string; index: number } | null {
    const reorder = this.#reorder;
    this.#reorder = null;
    this.#dropLine.hidden = true;
    if (!reorder) return null;
    const { rows, doc } = this.#view;
    const { tracks } = doc.state;
    // Hidden tracks stay directly after the visible one that precedes them.
    const next = rows.filter(({ track }) => track.type !== 'master')[reorder.index]?.track.id;
    const from = tracks.findIndex(({ id }) => id === reorder.id);
    const to = next ? tracks.findIndex(({ id }) => id === next) : tracks.length;
    const index = to > from ? to - 1 : to;
    return index === from ? null : { id: reorder.id, index };
  }

  #setWidth(width: number): void {
    this.#width = Math.round(Math.min(maxWidth, Math.max(minWidth, width)));
    this.applyWidth();
    this.#view.app.prefs.set('mtHeaderWidth', this.#width);
  }
}
