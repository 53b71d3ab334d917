import { type Drag, onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import type { MultitrackView } from './multitrack-view';
import './tracks-overview.css';

const grabPixels = 5;
const minThumbHeight = 8;

type Edge = 'top' | 'bottom' | null;

/** A vertical scroll bar that shows all rows. Dragging the ends of its thumb zooms the rows. */
export class TracksOverview {
  readonly #rows = buildElement('div');
  readonly #thumb = buildElement('div.thumb');
  readonly el = buildElement(
    'div.tracks-overview',
    {
      role: 'scrollbar',
      title: 'Drag to scroll, drag an end to zoom, double-click to fit all tracks',
      'aria-label': 'Tracks overview',
      'aria-orientation': 'vertical',
      'aria-valuemin': 0,
      'aria-valuemax': 100,
    },
    this.#rows,
    this.#thumb,
  );
  readonly #view: MultitrackView;
  #drawnRows = '';

  constructor(view: MultitrackView) {
    this.#view = view;
    onDrag(this.el, (event) => this.#press(event));
    this.el.addEventListener('pointermove', (event) => {
      if (event.buttons === 0) this.el.style.cursor = this.#edgeAt(event.clientY) ? 'ns-resize' : '';
    });
    this.el.addEventListener('dblclick', () => view.app.commands.run('view.zoomOutAllTracks'));
    this.el.addEventListener('wheel', (event) => view.scrollByWheel(event), { passive: false });
  }

  /** The content height in pixels that the bar represents. */
  get span(): number {
    return Math.max(1, this.#view.contentHeight, this.#view.height);
  }

  update(): void {
    const { span } = this;
    const { rows, scrollY, height } = this.#view;
    const share = (pixels: number) => `${(pixels / span) * 100}%`;
    const key = [span, ...rows.map(({ track, top, total }) => [track.id, top, total, track.color])].join(':');
    if (key !== this.#drawnRows) {
      this.#drawnRows = key;
      this.#rows.replaceChildren(
        ...rows.map(({ track, top, total }) =>
          buildElement('div.row-colour', {
            style: { top: share(top), height: share(total), backgroundColor: track.color },
          }),
        ),
      );
    }
    this.#thumb.style.top = share(scrollY);
    this.#thumb.style.height = share(Math.min(span, height));
    this.el.ariaValueNow = String(Math.round((scrollY / Math.max(1, span - height)) * 100));
  }

  #edgeAt(clientY: number): Edge {
    const { top, bottom } = this.#thumb.getBoundingClientRect();
    if (clientY < top || clientY > bottom) return null;
    if (clientY - top < grabPixels) return 'top';
    return bottom - clientY < grabPixels ? 'bottom' : null;
  }

  #press(press: PointerEvent): Drag | undefined {
    const strip = this.el.getBoundingClientRect();
    if (strip.height === 0) return undefined;
    press.preventDefault();
    const view = this.#view;
    const scale = this.span / strip.height;
    const thumb = this.#thumb.getBoundingClientRect();
    const edge = this.#edgeAt(press.clientY);
    if (press.clientY < thumb.top || press.clientY > thumb.bottom) {
      view.setScroll((press.clientY - strip.top) * scale - view.height / 2);
    }
    const scroll = view.scrollY;
    const { amp } = view.doc.view;
    return {
      move: ({ clientY }) => {
        const by = clientY - press.clientY;
        if (!edge) {
          view.setScroll(scroll + by * scale);
          return;
        }
        const length = Math.max(minThumbHeight, thumb.height + (edge === 'top' ? -by : by));
        view.doc.setAmp((amp * thumb.height) / length);
        const zoomed = view.doc.view.amp / amp;
        // The opposite end of the thumb stays in place.
        view.setScroll(edge === 'top' ? (scroll + view.height) * zoomed - view.height : scroll * zoomed);
      },
    };
  }
}
