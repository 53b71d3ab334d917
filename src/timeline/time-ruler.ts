import type { App } from '../core/app';
import { markerEnd } from '../core/documents/markers';
import { readCssVar } from '../core/ui/colors';
import { CrispCanvas, canvasLabelFont, placeMark } from '../core/ui/crisp-canvas';
import { type Drag, onDrag } from '../core/ui/drag';
import { buildElement } from '../core/ui/element';
import { markerColor } from './marker-color';
import type { RulerHost, Timeline, TimelineMarker } from './ruler-host';
import { multiplesBetween, pickRulerTicks, rulerUnit, timeScaleOf } from './ruler-ticks';
import './time-ruler.css';

const grabDistance = 5;
const touchGrabDistance = 14;
/** Flags stand in the ruler's lower part; a press above them always moves the playhead. */
const flagsFrom = 0.45;
const flagHeight = 10;
/** Between two labels, in pixels. */
const labelGap = 9;

/**
 * The strip of times above a timeline, with the selection and the markers. A press puts the playhead there;
 * a marker's flag can be dragged.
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
  readonly #app: App;
  readonly #host: RulerHost;

  constructor(app: App, host: RulerHost) {
    this.#app = app;
    this.#host = host;
    onDrag(this.el, (event) => this.#press(event));
    // Browsers move a finger's press to the nearest thing that listens to the mouse, so this one has to.
    this.el.addEventListener('mousemove', (event) => {
      if (event.buttons !== 0) return;
      const marker = this.#flagAt(event);
      this.el.style.cursor = marker ? 'ew-resize' : '';
      this.el.title = marker ? this.#describe(marker) : '';
    });
    this.el.addEventListener('dblclick', ({ offsetX }) => {
      const marker = this.#markerNear(offsetX);
      if (marker) host.renameMarker?.(marker.id);
    });
  }

  resize(width: number, height: number): void {
    this.#canvas.resize(width, height);
  }

  xOf(frame: number, { view } = this.#host.timeline()): number {
    return ((frame - view.start) / (view.end - view.start)) * this.#canvas.width;
  }

  frameAt(x: number): number {
    const { view } = this.#host.timeline();
    return view.start + (x / this.#canvas.width) * (view.end - view.start);
  }

  /** Moves the handle, which costs no drawing. */
  placePlayhead(frame: number): void {
    const timeline = this.#host.timeline();
    placeMark(this.#handle, this.xOf(frame, timeline), this.#canvas);
    const seconds = Math.round(frame / timeline.rate);
    if (this.el.ariaValueNow === String(seconds)) return;
    this.el.ariaValueNow = String(seconds);
    this.el.ariaValueText = this.#app.formatTime(seconds * timeline.rate, timeline.rate);
  }

  draw(): void {
    const timeline = this.#host.timeline();
    const canvas = this.#canvas;
    const { width, height } = canvas;
    canvas.clear();
    canvas.fill(readCssVar('--bg-ruler'), 0, 0, width, height);
    if (!(timeline.view.end > timeline.view.start && width > 0)) return;
    this.#drawTimes(timeline);
    const { start, end } = timeline.selection;
    const left = Math.max(0, this.xOf(start, timeline));
    const right = Math.min(width, this.xOf(end, timeline));
    if (right > left) canvas.fill(readCssVar('--accent-soft'), left, height - 6, right, height);
    this.#drawMarkers(timeline);
    this.el.ariaValueMax = String(Math.round(timeline.length / timeline.rate));
  }

  #drawTimes(timeline: Timeline): void {
    const { start, end } = timeline.view;
    const { context, width, height } = this.#canvas;
    const scale = timeScaleOf(this.#app, timeline.rate);
    const ticks = pickRulerTicks((end - start) / width, scale);
    const tickColor = readCssVar('--text-faint');
    for (const frame of multiplesBetween(ticks.minor, start, end)) {
      this.#canvas.upright(tickColor, this.xOf(frame, timeline), height - 4);
    }
    context.font = canvasLabelFont;
    context.textBaseline = 'top';
    const unit = rulerUnit(scale.format);
    let free = context.measureText(unit).width + labelGap;
    let last = '';
    for (const frame of multiplesBetween(ticks.major, start, end)) {
      const x = this.xOf(frame, timeline);
      this.#canvas.upright(tickColor, x, height - 9);
      const label = ticks.label(frame);
      const labelWidth = context.measureText(label).width;
      const left = Math.min(width - labelWidth - 1, x - labelWidth / 2);
      // Ticks that stand closer than the format can tell apart have one label.
      if (left < free || label === last) continue;
      context.fillStyle = readCssVar('--text-dim');
      context.fillText(label, left, 3);
      free = left + labelWidth + labelGap;
      last = label;
    }
    context.fillStyle = readCssVar('--text-dim');
    context.fillText(unit, 3, 3);
  }

  /** Of markers that share a column the first is drawn, and every selected one. */
  #drawMarkers(timeline: Timeline): void {
    const taken = new Set<number>();
    for (const marker of timeline.markers) {
      const column = Math.round(this.xOf(marker.start, timeline));
      if (marker.duration === 0 && !marker.selected && taken.has(column)) continue;
      taken.add(column);
      this.#drawMarker(marker, timeline);
    }
  }

  #describe({ name, start, duration }: TimelineMarker): string {
    const { rate } = this.#host.timeline();
    const times = (duration > 0 ? [start, start + duration] : [start]).map((frame) =>
      this.#app.formatTime(frame, rate),
    );
    return `${name || 'Marker'}, ${times.join(' – ')}`;
  }

  #drawMarker(marker: TimelineMarker, timeline: Timeline): void {
    const { width, height } = this.#canvas;
    const start = this.xOf(marker.start, timeline);
    const end = this.xOf(markerEnd(marker), timeline);
    if (end < -10 || start > width + 10) return;
    const { context } = this.#canvas;
    const color = marker.selected ? readCssVar('--text-strong') : markerColor(marker.type);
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
    if (event.button !== 0) return;
    const marker = this.#flagAt(event, event.pointerType === 'touch' ? touchGrabDistance : grabDistance);
    return marker && this.#host.moveMarker ? this.#dragMarker(marker, event) : this.#dragPlayhead(event);
  }

  #dragPlayhead(event: PointerEvent): Drag {
    const move = ({ offsetX }: PointerEvent) => {
      const frame = this.frameAt(offsetX);
      const snapped = this.#host.snap?.(frame) ?? frame;
      this.#host.seek(snapped);
      this.#app.transport.scrub(snapped);
    };
    move(event);
    return { move };
  }

  #dragMarker({ id, start }: TimelineMarker, event: PointerEvent): Drag {
    const grip = event.offsetX - this.xOf(start);
    let place: number | undefined;
    const drop = () => place !== undefined && this.#host.moveMarker?.(id, place, { preview: false });
    this.#host.selectMarker?.(id);
    return {
      move: ({ offsetX }) => {
        const frame = this.frameAt(offsetX - grip);
        place = Math.max(0, this.#host.snap?.(frame, { exclude: id }) ?? frame);
        this.#host.moveMarker?.(id, place, { preview: true });
      },
      end: drop,
      cancel: drop,
      takeBack: () => this.#host.moveMarker?.(id, start, { preview: false }),
    };
  }

  #flagAt({ offsetX, offsetY }: MouseEvent, reach = grabDistance): TimelineMarker | undefined {
    return offsetY > flagsFrom * this.#canvas.height ? this.#markerNear(offsetX, reach) : undefined;
  }

  #markerNear(x: number, reach = grabDistance): TimelineMarker | undefined {
    const timeline = this.#host.timeline();
    const distance = ({ start }: TimelineMarker) => Math.abs(this.xOf(start, timeline) - x);
    const near = timeline.markers.filter((marker) => distance(marker) <= reach);
    return near.sort((a, b) => distance(a) - distance(b))[0];
  }
}
