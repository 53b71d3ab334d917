import type { App } from '../core/app';
import type { DocumentChange, EditorView } from '../core/documents/document';
import type { Marker } from '../core/documents/markers';
import { CrispCanvas, placeMark } from '../core/ui/crisp-canvas';
import { buildElement } from '../core/ui/element';
import { LaneAnnouncer, type LaneTexts } from './lane-announcer';
import { handleLaneKey } from './lane-keys';
import { handleLaneWheel } from './lane-wheel';
import { OverviewBar } from './overview-bar';
import { followPlayhead } from './playhead';
import type { RulerHost } from './ruler-host';
import { TimeRuler } from './time-ruler';
import './timeline-editor.css';
import type { AnyTimelineDocument, SnapExclusions, TimelinePart } from './timeline-view';
import { ViewMarkers } from './view-markers';

const sharedParts: readonly TimelinePart[] = ['overlay', 'ruler', 'overview'];

/**
 * The base class of the editors of files and sessions: a horizontal timeline with ruler, overview, playhead, markers,
 * keys, wheel and announcements. Subclasses arrange the elements and draw the lanes. Changes only mark parts as dirty,
 * which are redrawn in the next display frame; the playhead moves without a redraw.
 *
 * `Part` names the parts that the subclass draws itself.
 */
export abstract class TimelineEditor<Doc extends AnyTimelineDocument, Part extends string = never>
  implements RulerHost, EditorView
{
  readonly app: App;
  readonly doc: Doc;
  readonly el = buildElement('div');
  readonly surface = buildElement('div.lanes', { tabIndex: 0 });
  readonly playheadEl = buildElement('div.playhead', { hidden: true });
  /** The size of the surface in layout pixels. 0 before the first layout. */
  width = 0;
  height = 0;

  protected readonly ruler: TimeRuler;
  protected readonly overview: OverviewBar;
  /** The canvas over the lanes, for markers, selection and other marks. */
  protected readonly marks = new CrispCanvas('overlay');
  readonly #markers = new ViewMarkers(this);
  readonly #announcer: LaneAnnouncer;
  readonly #parts: readonly (TimelinePart | Part)[];
  #dirty: Record<TimelinePart | Part, boolean>;
  readonly #resizeObserver = new ResizeObserver(() => this.#checkSize());
  readonly #subscriptions: (() => void)[];

  constructor(app: App, doc: Doc, texts: LaneTexts, parts: readonly Part[] = []) {
    this.app = app;
    this.doc = doc;
    this.#parts = [...sharedParts, ...parts];
    this.#dirty = this.#flagAll(true);
    this.ruler = new TimeRuler(this);
    this.overview = new OverviewBar(this);
    this.#announcer = new LaneAnnouncer(this, texts);
    this.surface.addEventListener(
      'wheel',
      (event) => handleLaneWheel(this, event, (pixels) => this.onAltWheel(pixels)),
      { passive: false },
    );
    this.surface.addEventListener('keydown', (event) => {
      if (event.target === this.surface) this.handleKey(event);
    });
    // Clicks on sliders leave the focus where it was: arrow keys would continue to switch the tabs of a panel.
    this.ruler.el.addEventListener('pointerdown', () => this.focus());
    this.#resizeObserver.observe(this.surface);
    const repaint = () => this.repaint();
    window.addEventListener('themechange', repaint);
    this.#subscriptions = [
      doc.on('change', (change) => this.onDocumentChange(change)),
      app.on('prefs', (key) => this.onSettingChange(key)),
      () => window.removeEventListener('themechange', repaint),
    ];
  }

  abstract snap(frame: number, options?: SnapExclusions): number;

  abstract overviewPeaks(columns: number, frames: number): readonly Float32Array[];

  /** The setting for how the lanes follow the playhead. */
  protected abstract readonly scrollSetting: 'scrollWave' | 'scrollMulti';

  /** Adapts the elements of the subclass to the new size of the surface. */
  protected abstract onResize(): void;

  /** Handles the mouse wheel while Alt is held. */
  protected abstract onAltWheel(pixels: number): void;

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

  describeEdit(edit: string): string {
    return edit;
  }

  seek(frame: number, withPreRoll = true): void {
    const { app, doc } = this;
    const target = Math.min(doc.extent, Math.max(0, Math.round(frame)));
    if (this.#playing) {
      app.engine.seek(target, withPreRoll);
      app.transport.playStart = target;
    }
    doc.setCursor(target);
  }

  extendSelectionTo(frame: number): void {
    const { cursor, extent, hasSelection, selection } = this.doc;
    const { start, end } = hasSelection ? selection : { start: cursor, end: cursor };
    const edge = this.snap(Math.min(extent, Math.max(0, frame)), { moves: 'selection' });
    this.doc.setSelection(Math.abs(edge - start) < Math.abs(edge - end) ? end : start, edge);
    this.#announcer.announcePosition();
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

  /** Adapts all parts to the current size of the editor. */
  layout(): void {
    if (!this.el.isConnected) return;
    const { width, height } = this.surface.getBoundingClientRect();
    this.width = Math.max(1, width);
    this.height = Math.max(1, height);
    this.marks.resize(this.width, this.height);
    for (const strip of [this.ruler, this.overview]) {
      strip.resize(strip.el.clientWidth, strip.el.clientHeight);
    }
    this.onResize();
    this.invalidate();
  }

  frame(): void {
    if (this.width === 0) return;
    if (window.devicePixelRatio !== this.marks.dpr) this.layout();
    if (this.#playing) this.followPlayhead();
    const dirty = this.#dirty;
    // Parts that are invalidated during the drawing are drawn in the next frame.
    this.#dirty = this.#flagAll(false);
    this.draw(dirty);
    this.placePlayhead();
  }

  focus(): void {
    this.surface.focus({ preventScroll: true });
  }

  destroy(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#resizeObserver.disconnect();
  }

  /** Draws the dirty parts. Called for every display frame, even if there are none. */
  protected draw(dirty: Readonly<Record<TimelinePart | Part, boolean>>): void {
    if (dirty.ruler) this.ruler.draw();
    if (dirty.overview) this.overview.draw();
  }

  /** Redraws everything, after a change of the theme or a reset of the GPU. */
  protected repaint(): void {
    this.invalidate();
  }

  /** Keeps the playhead visible during playback. */
  protected followPlayhead(): void {
    followPlayhead(this.app, this.doc, this.app.prefs.get(this.scrollSetting));
  }

  protected placePlayhead(): void {
    const { playhead } = this;
    placeMark(this.playheadEl, this.xOf(playhead), this.marks);
    this.ruler.placePlayhead(playhead);
    this.overview.placePlayhead(playhead);
  }

  protected onDocumentChange(change: DocumentChange): void {
    const { kind } = change;
    this.#announcer.onDocumentChange(change);
    if (kind === 'cursor') this.placePlayhead();
    else if (kind === 'selection') this.invalidate(...sharedParts);
    else if (kind !== 'rename' && kind !== 'saved') this.invalidate();
  }

  protected onSettingChange(_key: string): void {
    this.invalidate();
  }

  protected handleKey(event: KeyboardEvent): void {
    if (handleLaneKey(this, event)) this.#announcer.announcePosition();
  }

  get #playing(): boolean {
    return this.app.transport.plays(this.doc);
  }

  #flagAll(on: boolean): Record<TimelinePart | Part, boolean> {
    return Object.fromEntries(this.#parts.map((part) => [part, on])) as Record<TimelinePart | Part, boolean>;
  }

  #checkSize(): void {
    const { width, height } = this.surface.getBoundingClientRect();
    if (width !== this.width || height !== this.height) this.layout();
  }
}
