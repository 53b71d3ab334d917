import { type Marker, markerEnd } from '../core/documents/markers';
import { readCssVar } from '../core/ui/colors';
import { CrispCanvas, canvasLabelFont, placeMark } from '../core/ui/crisp-canvas';
import { type Drag, dragThreshold, onDrag } from '../core/ui/drag';
import { buildElement } from '../core/ui/element';
import { markerColor } from './marker-color';
import type { RulerHost } from './ruler-host';
import { multiplesBetween, pickRulerTicks, rulerUnit, timeScaleOf } from './ruler-ticks';
import './time-ruler.css';

const grabDistance = 5;
const touchGrabDistance = 14;
/** The relative height at which the flags of markers begin. A press above always moves the playhead. */
const flagsFrom = 0.45;
const flagHeight = 10;
/** The minimum distance between two labels in pixels. */
const labelGap = 9;

/**
 * The ruler above a timeline, with the selection and the markers. A press moves the playhead; the flags of markers can
 * be dragged.
 */
export class TimeRuler {
  readonly #canvas = new CrispCanvas();
  readonly #handle = buildElement('div.playhead-handle');
  readonly el = buildElement(
    'div.time-ruler',
    { role: 'slider', 'aria-label': 'Time ruler, playhead position', 'aria-valuemin': 0 },
    this.#canvas.el,
    this.#handle,
  );
  readonly #host: RulerHost;

  constructor(host: RulerHost) {
    this.#host = host;
    onDrag(this.el, (event) => this.#press(event));
    // A listener for mouse events, since browsers retarget touches to the nearest element that has one.
    this.el.addEventListener('mousemove', (event) => {
      if (event.buttons !== 0) return;
      const marker = this.#flagAt(event);
      this.el.style.cursor = marker ? 'ew-resize' : '';
      this.el.title = marker ? this.#describe(marker) : '';
    });
    this.el.addEventListener('dblclick', ({ offsetX }) => {
      const marker = this.#markerNear(offsetX);
      if (marker) host.renameMarker(marker.id);
    });
  }

  resize(width: number, height: number): void {
    this.#canvas.resize(width, height);
  }

  xOf(frame: number): number {
    const { start, end } = this.#host.doc.view;
    return ((frame - start) / (end - start)) * this.#canvas.width;
  }

  frameAt(x: number): number {
    const { start, end } = this.#host.doc.view;
    return start + (x / this.#canvas.width) * (end - start);
  }

  /** Moves the handle of the playhead without redrawing. */
  placePlayhead(frame: number): void {
    const { app, doc } = this.#host;
    placeMark(this.#handle, this.xOf(frame), this.#canvas);
    const seconds = Math.round(frame / doc.sampleRate);
    if (this.el.ariaValueNow === String(seconds)) return;
    this.el.ariaValueNow = String(seconds);
    this.el.ariaValueText = app.formatTime(seconds * doc.sampleRate, doc.sampleRate);
  }

  draw(): void {
    const { view, selection, length, sampleRate } = this.#host.doc;
    const canvas = this.#canvas;
    const { width, height } = canvas;
    canvas.clear();
    canvas.fill(readCssVar('--bg-ruler'), 0, 0, width, height);
    if (!(view.end > view.start && width > 0)) return;
    this.#drawTimes();
    const left = Math.max(0, this.xOf(selection.start));
    const right = Math.min(width, this.xOf(selection.end));
    if (right > left) canvas.fill(readCssVar('--accent-soft'), left, height - 6, right, height);
    this.#drawMarkers();
    this.el.ariaValueMax = String(Math.round(length / sampleRate));
  }

  #drawTimes(): void {
    const { app, doc } = this.#host;
    const { start, end } = doc.view;
    const { context, width, height } = this.#canvas;
    const scale = timeScaleOf(app, doc.sampleRate);
    const ticks = pickRulerTicks((end - start) / width, scale);
    const tickColor = readCssVar('--text-faint');
    for (const frame of multiplesBetween(ticks.minor, start, end)) {
      this.#canvas.verticalLine(tickColor, this.xOf(frame), height - 4);
    }
    context.font = canvasLabelFont;
    context.textBaseline = 'top';
    const unit = rulerUnit(scale.format);
    let free = context.measureText(unit).width + labelGap;
    let last = '';
    for (const frame of multiplesBetween(ticks.major, start, end)) {
      const x = this.xOf(frame);
      this.#canvas.verticalLine(tickColor, x, height - 9);
      const label = ticks.label(frame);
      const labelWidth = context.measureText(label).width;
      const left = Math.min(width - labelWidth - 1, x - labelWidth / 2);
      // Ticks with the same text get only one label.
      if (left < free || label === last) continue;
      context.fillStyle = readCssVar('--text-dim');
      context.fillText(label, left, 3);
      free = left + labelWidth + labelGap;
      last = label;
    }
    context.fillStyle = readCssVar('--text-dim');
    context.fillText(unit, 3, 3);
  }

  /** Draws all selected markers, and the first of the others in each pixel column. */
  #drawMarkers(): void {
    const taken = new Set<number>();
    for (const marker of this.#host.markers()) {
      const isSelected = this.#host.selectedMarkers.has(marker.id);
      const column = Math.round(this.xOf(marker.start));
      if (marker.duration === 0 && !isSelected && taken.has(column)) continue;
      taken.add(column);
      this.#drawMarker(marker, isSelected);
    }
  }

  #describe({ name, start, duration }: Marker): string {
    const { app, doc } = this.#host;
    const times = (duration > 0 ? [start, start + duration] : [start]).map((frame) =>
      app.formatTime(frame, doc.sampleRate),
    );
    return `${name || 'Marker'}, ${times.join(' – ')}`;
  }

  #drawMarker(marker: Marker, isSelected: boolean): void {
    const { width, height } = this.#canvas;
    const start = this.xOf(marker.start);
    const end = this.xOf(markerEnd(marker));
    if (end < -10 || start > width + 10) return;
    const { context } = this.#canvas;
    const color = isSelected ? readCssVar('--text-strong') : markerColor(marker.type);
    const top = height - 12;
    if (marker.duration > 0) {
      context.globalAlpha = 0.35;
      this.#canvas.fill(color, start, top, end, top + 5);
      context.globalAlpha = 1;
      this.#drawFlag(color, end, top, -5);
    }
    this.#drawFlag(color, start, top, 5);
  }

  #drawFlag(color: string, x: number, top: number, reach: number): void {
    const { context } = this.#canvas;
    context.fillStyle = color;
    context.beginPath();
    context.moveTo(x, top);
    context.lineTo(x + reach, top + flagHeight / 2);
    context.lineTo(x, top + flagHeight);
    context.fill();
  }

  #press(event: PointerEvent): Drag | undefined {
    const marker = this.#flagAt(event, event.pointerType === 'touch' ? touchGrabDistance : grabDistance);
    return marker ? this.#dragMarker(marker, event) : this.#dragPlayhead(event);
  }

  #dragPlayhead(event: PointerEvent): Drag {
    const host = this.#host;
    const moveTo = ({ offsetX }: PointerEvent, withPreRoll: boolean) => {
      const frame = host.snap(this.frameAt(offsetX), { moves: 'playhead' });
      host.seek(frame, withPreRoll);
      host.app.transport.scrub(frame);
    };
    const pressX = event.offsetX;
    let isClick = true;
    moveTo(event, true);
    return {
      move(next) {
        isClick &&= Math.abs(next.offsetX - pressX) < dragThreshold(event);
        // The next move often comes before a pre-roll would be over.
        if (!isClick) moveTo(next, false);
      },
      end() {
        const { engine, transport } = host.app;
        const isPlaying = transport.plays(host.doc) && !transport.recordedSession;
        // Now there is time for one.
        if (!isClick && isPlaying) engine.addPreRoll();
      },
    };
  }

  #dragMarker({ id, start }: Marker, event: PointerEvent): Drag {
    const host = this.#host;
    const grip = event.offsetX - this.xOf(start);
    let target: number | undefined;
    const drop = () => target !== undefined && host.moveMarker(id, target);
    host.selectMarker(id);
    return {
      move: ({ offsetX }) => {
        target = Math.max(0, host.snap(this.frameAt(offsetX - grip), { exclude: id }));
        host.moveMarker(id, target, { preview: true });
      },
      end: drop,
      cancel: drop,
      revert: () => host.moveMarker(id, start),
    };
  }

  /** Returns the marker whose flag is under the pointer (hit test). */
  #flagAt({ offsetX, offsetY }: MouseEvent, reach = grabDistance): Marker | undefined {
    return offsetY > flagsFrom * this.#canvas.height ? this.#markerNear(offsetX, reach) : undefined;
  }

  #markerNear(x: number, reach = grabDistance): Marker | undefined {
    const distance = ({ start }: Marker) => Math.abs(this.xOf(start) - x);
    const near = this.#host.markers().filter((marker) => distance(marker) <= reach);
    return near.sort((a, b) => distance(a) - distance(b))[0];
  }
}
