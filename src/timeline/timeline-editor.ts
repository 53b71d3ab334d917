import type { App } from '../core/app';
import type { DocumentChange, EditorView } from '../core/documents/document';
import type { Marker } from '../core/documents/markers';
import { CrispCanvas, placeMark } from '../core/ui/crisp-canvas';
import { buildElement } from '../core/ui/element';
import { handleLaneKey } from './lane-keys';
import { LaneSpeech, type LaneTexts } from './lane-speech';
import { handleLaneWheel } from './lane-wheel';
import { OverviewBar } from './overview-bar';
import { followPlayhead } from './playhead';
import type { RulerHost } from './ruler-host';
import { TimeRuler } from './time-ruler';
import './timeline-editor.css';
import type { DocumentOverTime, Snapped, TimelinePart } from './timeline-view';
import { ViewMarkers } from './view-markers';

const sharedParts: readonly TimelinePart[] = ['overlay', 'ruler', 'overview'];

/**
 * What the editors of files and of sessions have in common: time from left to right, a ruler and an overview above
 * it, playhead, markers, keys, wheel and speech. An editor that extends it puts the elements in their places and
 * draws its lanes. Between display frames it only notes what is out of date; the playhead moves without drawing.
 *
 * `Part` names what the editor draws besides the shared parts.
 */
export abstract class TimelineEditor<Doc extends DocumentOverTime, Part extends string = never>
  implements RulerHost, EditorView
{
  readonly app: App;
  readonly doc: Doc;
  readonly el = buildElement('div');
  readonly surface = buildElement('div.lanes', { tabIndex: 0 });
  readonly playheadEl = buildElement('div.playhead', { hidden: true });
  /** The surface's size in layout pixels; 0 before the first layout. */
  width = 0;
  height = 0;

  protected readonly ruler: TimeRuler;
  protected readonly overview: OverviewBar;
  /** Lies over the lanes, for markers, selection and whatever else the editor draws there. */
  protected readonly marks = new CrispCanvas('overlay');
  readonly #markers = new ViewMarkers(this);
  readonly #speech: LaneSpeech;
  readonly #parts: readonly (TimelinePart | Part)[];
  #dirty: Record<TimelinePart | Part, boolean>;
  readonly #resizing = new ResizeObserver(() => this.#followSize());
  readonly #subscriptions: (() => void)[];

  constructor(app: App, doc: Doc, texts: LaneTexts, parts: readonly Part[] = []) {
    this.app = app;
    this.doc = doc;
    this.#parts = [...sharedParts, ...parts];
    this.#dirty = this.#flagAll(true);
    this.ruler = new TimeRuler(this);
    this.overview = new OverviewBar(this);
    this.#speech = new LaneSpeech(this, texts);
    this.surface.addEventListener(
      'wheel',
      (event) => handleLaneWheel(this, event, (pixels) => this.turnWithAlt(pixels)),
      { passive: false },
    );
    this.surface.addEventListener('keydown', (event) => {
      if (event.target === this.surface) this.handleKey(event);
    });
    this.#resizing.observe(this.surface);
    const repaint = () => this.repaint();
    window.addEventListener('themechange', repaint);
    this.#subscriptions = [
      doc.on('change', (change) => this.followDocument(change)),
      app.on('prefs', (key) => this.followSetting(key)),
      () => window.removeEventListener('themechange', repaint),
    ];
  }

  abstract snap(frame: number, options?: Snapped): number;

  abstract overviewPeaks(columns: number, frames: number): readonly Float32Array[];

  /** The setting that tells how the lanes follow the playhead. */
  protected abstract readonly scrollSetting: 'scrollWave' | 'scrollMulti';

  /** Fits what the editor adds to the surface's new size. */
  protected abstract arrange(): void;

  /** The wheel turns with Alt held, by so many pixels. */
  protected abstract turnWithAlt(pixels: number): void;

  /** The canvas of the marks over the lanes. */
  get overlay(): HTMLCanvasElement {
    return this.marks.el;
  }

  get fpp(): number {
    return (this.doc.view.end - this.doc.view.start) / this.width;
  }

  get playhead(): number {
    return this.app.transport.playheadOf(this.doc);
  }

  get selectedMarkers(): ReadonlySet<string> {
    return this.#markers.selected;
  }

  xOf(frame: number): number {
    return (frame - this.doc.view.start) / this.fpp;
  }

  frameAt(x: number): number {
    return this.doc.view.start + x * this.fpp;
  }

  pointIn({ clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>): { x: number; y: number } {
    const { left, top } = this.surface.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  newsOf(edit: string): string {
    return edit;
  }

  seek(frame: number): void {
    const { app, doc } = this;
    const target = Math.min(doc.extent, Math.max(0, Math.round(frame)));
    if (this.#playing) {
      app.engine.seek(target);
      app.transport.playStart = target;
    }
    doc.setCursor(target);
  }

  extendSelectionTo(frame: number): void {
    const { cursor, extent, hasSelection, selection } = this.doc;
    const { start, end } = hasSelection ? selection : { start: cursor, end: cursor };
    const edge = this.snap(Math.min(extent, Math.max(0, frame)), { moves: 'selection' });
    this.doc.setSelection(Math.abs(edge - start) < Math.abs(edge - end) ? end : start, edge);
    this.#speech.announcePlace();
  }

  peaksKey(): unknown {
    return this.doc.state;
  }

  markers(): readonly Marker[] {
    return this.#markers.list();
  }

  selectMarker(id: string | null, { add = false } = {}): void {
    this.#markers.select([...(add ? this.selectedMarkers : []), ...(id ? [id] : [])]);
  }

  selectMarkers(ids: Iterable<string>): void {
    this.#markers.select(ids);
  }

  moveMarker(id: string, frame: number, options?: { preview?: boolean }): void {
    this.#markers.move(id, frame, options);
  }

  renameMarker(id: string): void {
    this.app.commands.run('marker.rename', { id });
  }

  addMarker({ range = false } = {}): Marker {
    return this.#markers.add(range);
  }

  invalidate(...parts: (TimelinePart | Part)[]): void {
    for (const part of parts.length > 0 ? parts : this.#parts) this.#dirty[part] = true;
    this.app.requestRender?.();
  }

  /** Fits everything to the place that the editor has on the page. */
  layout(): void {
    if (!this.el.isConnected) return;
    const { width, height } = this.surface.getBoundingClientRect();
    this.width = Math.max(1, width);
    this.height = Math.max(1, height);
    this.marks.resize(this.width, this.height);
    for (const strip of [this.ruler, this.overview]) {
      strip.resize(strip.el.clientWidth, strip.el.clientHeight);
    }
    this.arrange();
    this.invalidate();
  }

  frame(): void {
    if (this.width === 0) return;
    if (window.devicePixelRatio !== this.marks.dpr) this.layout();
    if (this.#playing) this.followPlayhead();
    const dirty = this.#dirty;
    // What is found out of date while drawing is for the next frame.
    this.#dirty = this.#flagAll(false);
    this.draw(dirty);
    this.placePlayhead();
  }

  focus(): void {
    this.surface.focus({ preventScroll: true });
  }

  destroy(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#resizing.disconnect();
  }

  /** Draws what is out of date. Called for every display frame, also when nothing is. */
  protected draw(dirty: Readonly<Record<TimelinePart | Part, boolean>>): void {
    if (dirty.ruler) this.ruler.draw();
    if (dirty.overview) this.overview.draw();
  }

  /** Draws all of it anew: in other colours, or since the GPU was reset. */
  protected repaint(): void {
    this.invalidate();
  }

  /** Keeps the playhead in sight while the document plays. */
  protected followPlayhead(): void {
    followPlayhead(this.app, this.doc, this.app.prefs.get(this.scrollSetting));
  }

  protected placePlayhead(): void {
    const { playhead } = this;
    placeMark(this.playheadEl, this.xOf(playhead), this.marks);
    this.ruler.placePlayhead(playhead);
    this.overview.placePlayhead(playhead);
  }

  protected followDocument(change: DocumentChange): void {
    const { kind } = change;
    this.#speech.follow(change);
    if (kind === 'cursor') this.placePlayhead();
    else if (kind === 'selection') this.invalidate(...sharedParts);
    else if (kind !== 'rename' && kind !== 'saved') this.invalidate();
  }

  protected followSetting(_key: string): void {
    this.invalidate();
  }

  protected handleKey(event: KeyboardEvent): void {
    if (handleLaneKey(this, event)) this.#speech.announcePlace();
  }

  get #playing(): boolean {
    return this.app.transport.plays(this.doc);
  }

  #flagAll(on: boolean): Record<TimelinePart | Part, boolean> {
    return Object.fromEntries(this.#parts.map((part) => [part, on])) as Record<TimelinePart | Part, boolean>;
  }

  #followSize(): void {
    const { width, height } = this.surface.getBoundingClientRect();
    if (width !== this.width || height !== this.height) this.layout();
  }
}
