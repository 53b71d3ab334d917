import { minViewFrames } from '../core/documents/timeline-document';
import { readCssVar } from '../core/ui/colors';
import { CrispCanvas, placeMark } from '../core/ui/crisp-canvas';
import { type Drag, onDrag } from '../core/ui/drag';
import { buildElement } from '../core/ui/element';
import './overview-bar.css';
import type { RulerHost } from './ruler-host';
import { centerView } from './zoom';

const grabDistance = 6;
const minWindowWidth = 6;

type Grip = 'start' | 'end' | 'window';

/**
 * An overview of the whole timeline that is also a scroll bar: dragging or resizing the window of the visible part
 * scrolls and zooms.
 */
export class OverviewBar {
  readonly #canvas = new CrispCanvas();
  readonly #window = buildElement('div.overview-window');
  readonly #playhead = buildElement('div.overview-playhead');
  readonly el = buildElement(
    'div.overview-bar',
    {
      role: 'scrollbar',
      tabindex: 0,
      'aria-label': 'Zoom navigator',
      'aria-orientation': 'horizontal',
      'aria-valuemin': 0,
      'aria-valuemax': 100,
    },
    this.#canvas.el,
    this.#window,
    this.#playhead,
  );
  readonly #host: RulerHost;
  #peaks: readonly Float32Array[] = [];
  /** The input from which the peaks were computed. */
  #peaksInput: { content: unknown; columns: number; frames: number } | null = null;

  constructor(host: RulerHost) {
    this.#host = host;
    onDrag(this.el, (event) => this.#press(event));
    this.el.addEventListener('pointermove', (event) => {
      if (event.buttons === 0) this.el.style.cursor = this.#cursorAt(event.offsetX);
    });
    this.el.addEventListener('dblclick', () => host.doc.setView(0, Math.max(1, host.doc.length)));
    this.el.addEventListener('keydown', (event) => this.#onKeyDown(event));
  }

  resize(width: number, height: number): void {
    this.#canvas.resize(width, height);
    this.invalidatePeaks();
  }

  /** Recomputes the waveform at the next drawing. */
  invalidatePeaks(): void {
    this.#peaksInput = null;
  }

  placePlayhead(frame: number): void {
    placeMark(this.#playhead, this.#xOf(frame), this.#canvas);
  }

  draw(): void {
    const { width, height } = this.#canvas;
    if (width === 0 || height === 0) return;
    const { view, selection } = this.#host.doc;
    this.#canvas.clear();
    this.#readPeaks();
    const [left, right] = this.#windowEdges();
    this.#peaks.forEach((lane, i) => this.#drawLane(lane, i, left, right));
    if (selection.end > selection.start) {
      const from = this.#xOf(selection.start);
      const to = Math.max(from + 1 / this.#canvas.dpr, this.#xOf(selection.end));
      this.#canvas.fill(readCssVar('--sel-bg'), from, 0, to, height);
    }
    this.placePlayhead(this.#host.playhead);
    this.#window.style.transform = `translateX(${left}px)`;
    this.#window.style.width = `${right - left}px`;
    this.el.ariaValueNow = String(Math.round((view.start / this.#frames) * 100));
  }

  /**
   * The length of the bar in frames. It includes a view that extends beyond the end, so that the window stays in the
   * bar.
   */
  get #frames(): number {
    const { length, view } = this.#host.doc;
    return Math.max(length, view.end, 1);
  }

  #readPeaks(): void {
    const frames = this.#frames;
    const content = this.#host.peaksKey();
    const columns = this.#canvas.el.width;
    const known = this.#peaksInput;
    if (known?.content === content && known?.columns === columns && known?.frames === frames) return;
    this.#peaks = this.#host.overviewPeaks(columns, frames);
    this.#peaksInput = { content, columns, frames };
  }

  /** Draws a rectangle per device pixel, bright within the view and dim outside. */
  #drawLane(lane: Float32Array, index: number, viewLeft: number, viewRight: number): void {
    const { context, dpr, el } = this.#canvas;
    const margin = 2 * dpr;
    const laneHeight = (el.height - 2 * margin) / this.#peaks.length;
    const center = margin + laneHeight * (index + 0.5);
    const half = (laneHeight - dpr) / 2;
    const first = Math.floor(viewLeft * dpr);
    const end = Math.ceil(viewRight * dpr);
    context.save();
    context.resetTransform();
    context.fillStyle = readCssVar('--wave-dim');
    for (let column = 0; column < lane.length / 2; column++) {
      if (column === first) context.fillStyle = readCssVar('--wave');
      if (column === end) context.fillStyle = readCssVar('--wave-dim');
      const top = Math.round(center - Math.min(1, lane[column * 2 + 1]) * half);
      const bottom = Math.round(center - Math.max(-1, lane[column * 2]) * half);
      if (bottom >= top) context.fillRect(column, top, 1, Math.max(1, bottom - top));
    }
    context.restore();
  }

  #press(event: PointerEvent): Drag | undefined {
    const { offsetX: pressX } = event;
    const grip = this.#gripAt(pressX);
    const { doc } = this.#host;
    const frames = this.#frames;
    if (!grip) centerView(doc, this.#frameAt(pressX));
    const { start, end } = doc.view;
    return {
      move: ({ offsetX }) => {
        const moved = this.#frameAt(offsetX) - this.#frameAt(pressX);
        if (grip === 'start') {
          doc.setView(Math.min(end - minViewFrames, Math.max(0, start + moved)), end);
        } else if (grip === 'end') {
          doc.setView(start, Math.max(start + minViewFrames, Math.min(frames, end + moved)));
        } else {
          doc.setView(start + moved, end + moved);
        }
      },
    };
  }

  /** Returns the part of the window at a position (hit test). Undefined: outside of the window. */
  #gripAt(x: number): Grip | undefined {
    const [left, right] = this.#windowEdges();
    if (x < left - grabDistance || x > right + grabDistance) return undefined;
    // A narrow window has no grips, so that it can still be dragged.
    if (right - left < 4 * grabDistance) return 'window';
    if (x <= left + grabDistance) return 'start';
    return x >= right - grabDistance ? 'end' : 'window';
  }

  /** The edges of the window in pixels. It has a minimum width, even at the end of the bar. */
  #windowEdges(): [left: number, right: number] {
    const { start, end } = this.#host.doc.view;
    const left = Math.min(this.#xOf(start), this.#canvas.width - minWindowWidth);
    return [left, Math.max(this.#xOf(end), left + minWindowWidth)];
  }

  #cursorAt(x: number): string {
    const grip = this.#gripAt(x);
    if (!grip) return 'pointer';
    return grip === 'window' ? 'grab' : 'ew-resize';
  }

  #onKeyDown(event: KeyboardEvent): void {
    const { doc } = this.#host;
    const { length } = doc;
    const { start, end } = doc.view;
    const span = end - start;
    const zoomInMargin = Math.min(span / 4, (span - minViewFrames) / 2);
    const views: Record<string, [start: number, end: number]> = {
      ArrowLeft: [start - span / 4, end - span / 4],
      ArrowRight: [start + span / 4, end + span / 4],
      Home: [0, span],
      End: [length - span, length],
      '+': [start + zoomInMargin, end - zoomInMargin],
      '=': [start + zoomInMargin, end - zoomInMargin],
      '-': [start - span / 2, end + span / 2],
    };
    const next = views[event.key];
    if (!next || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    event.stopPropagation();
    doc.setView(...next);
  }

  #xOf(frame: number): number {
    return (frame / this.#frames) * this.#canvas.width;
  }

  #frameAt(x: number): number {
    return (x / this.#canvas.width) * this.#frames;
  }
}
