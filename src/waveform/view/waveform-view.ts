import type { AudioDocument } from '../../audio/audio-document';
import { quickenPeaks } from '../../audio/dsp-scan';
import { applyProcess } from '../../audio/long-edit';
import { PeakBudget } from '../../audio/peaks';
import type { Process } from '../../audio/processing';
import type { App } from '../../core/app';
import type { DocumentChange, EditorView } from '../../core/documents/document';
import type { Marker } from '../../core/documents/markers';
import { commandButton, setPressed } from '../../core/shell/command-buttons';
import { CrispCanvas, placeMark } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import { getTimeFormatFrameRate } from '../../core/ui/time-format';
import { handleLaneKey } from '../../timeline/lane-keys';
import { LaneSpeech } from '../../timeline/lane-speech';
import { handleLaneWheel } from '../../timeline/lane-wheel';
import { OverviewBar } from '../../timeline/overview-bar';
import { followPlayhead } from '../../timeline/playhead';
import { timeScaleOf } from '../../timeline/ruler-ticks';
import { TimeRuler } from '../../timeline/time-ruler';
import { ViewMarkers } from '../../timeline/view-markers';
import { drawAmplitudeRuler } from './amplitude-ruler';
import { ChannelButtons } from './channel-buttons';
import { FadeHandles } from './fade-handles';
import { LanePointer } from './lane-pointer';
import { type Lane, layOutLanes } from './lanes';
import type { DirtyFlags, ViewExtension, ViewLayer } from './layer';
import { LevelHud } from './level-hud';
import { drawMarks } from './marks';
import { snapFrame } from './snap';
import { createTimelineHost } from './timeline-host';
import { WavePicture } from './wave-picture';
import './waveform-view.css';

/** What a frame may spend on peaks, so that the page stays fluent while an hour of audio appears. */
const peakBudgetMs = 12;
/** The waveform keeps at least 15 % of the height. */
const largestLayerShare = 0.85;

const everything: DirtyFlags = { wave: true, overlay: true, ruler: true, overview: true, amp: true };
const nothing: DirtyFlags = { wave: false, overlay: false, ruler: false, overview: false, amp: false };

/**
 * The editor view of an audio document: overview, time ruler and a lane for each channel. Between frames it
 * only notes what is out of date; `frame` draws that and nothing else. The playhead moves without drawing.
 */
export class WaveformView implements EditorView {
  /** Attached to every view when it is made. Features push theirs at start-up. */
  static readonly extensions: ViewExtension[] = [];

  readonly app: App;
  readonly doc: AudioDocument;
  readonly layers: ViewLayer[] = [];
  /** The lanes. Layers put their elements into it, before `overlay` or before `playheadEl`. */
  readonly surface = buildElement('div.lanes', { tabIndex: 0 });
  readonly playheadEl = buildElement('div.playhead', { hidden: true });
  /** The column beside the lanes, for rulers of their heights. */
  readonly amp = buildElement('div.amplitude-column');
  readonly el: HTMLElement;
  /** The surface's size in layout pixels; 0 before the first layout. */
  width = 0;
  height = 0;
  /** What of the height the layers leave to the waveform. */
  waveHeight = 0;

  readonly #dirty = { ...everything };
  readonly #picture = new WavePicture(this);
  readonly #marks = new CrispCanvas('overlay');
  readonly #ampRuler = new CrispCanvas();
  readonly #ruler: TimeRuler;
  readonly #overview: OverviewBar;
  readonly #channelButtons = new ChannelButtons(this);
  readonly #fadeHandles = new FadeHandles(this);
  readonly #markers = new ViewMarkers(this);
  readonly #hud: LevelHud;
  readonly #snappingButton: HTMLElement;
  readonly #speech: LaneSpeech;
  readonly #resizing = new ResizeObserver(() => this.#followSize());
  readonly #subscriptions: (() => void)[];
  #dpr = 1;
  #budget = new PeakBudget(0);
  /** The channels that were on when the waveform was drawn. */
  #drawnChannels: readonly boolean[] = [];

  constructor(app: App, doc: AudioDocument) {
    this.app = app;
    this.doc = doc;
    const host = createTimelineHost(this, () => this.#budget);
    this.#ruler = new TimeRuler(app, host);
    this.#overview = new OverviewBar(host);
    this.#hud = new LevelHud(this);
    this.surface.append(
      this.#picture.el,
      this.#marks.el,
      this.playheadEl,
      ...this.#fadeHandles.elements,
      this.#hud.el,
    );
    this.amp.append(this.#ampRuler.el, this.#channelButtons.el);
    const snapping = cornerButton(app, 'edit.snapping', 'magnet', 'Snapping', 'Toggle snapping (S)');
    this.#snappingButton = snapping;
    this.el = buildElement(
      'div.waveform-view',
      this.#overview.el,
      buildElement('div.corner', cornerButton(app, 'view.zoomFull', 'zoom-full', 'Zoom Out Full (All Axes)')),
      this.#ruler.el,
      buildElement(
        'div.corner',
        snapping,
        cornerButton(app, 'marker.add', 'marker-add', 'Add cue marker', 'Add cue marker (M)'),
      ),
      this.surface,
      this.amp,
    );
    this.#speech = new LaneSpeech(this);
    quickenPeaks();
    new LanePointer(this);
    this.surface.addEventListener('wheel', (event) => handleLaneWheel(this, event), { passive: false });
    this.surface.addEventListener('keydown', (event) => {
      if (event.target === this.surface) handleLaneKey(this, event);
    });
    this.#resizing.observe(this.surface);
    const redraw = () => this.invalidate();
    window.addEventListener('themechange', redraw);
    this.#subscriptions = [
      doc.on('change', (change) => this.#followDocument(change)),
      app.on('prefs', (key) => this.#followSetting(key)),
      () => window.removeEventListener('themechange', redraw),
    ];
    this.#showSnapping();
    for (const extension of WaveformView.extensions) extension.attach(this);
  }

  /** The canvas of the marks over the waveform. */
  get overlay(): HTMLCanvasElement {
    return this.#marks.el;
  }

  /** Frames per layout pixel. */
  get fpp(): number {
    return (this.doc.view.end - this.doc.view.start) / this.width;
  }

  /** Whether all channels are drawn over one another. */
  get layered(): boolean {
    return Boolean(this.app.prefs.get('waveLayered')) && this.doc.channelCount > 1;
  }

  /** Where the playhead of this document stands. */
  get playhead(): number {
    return this.app.active === this.doc ? this.app.playhead : this.doc.cursor;
  }

  xOf(frame: number): number {
    return (frame - this.doc.view.start) / this.fpp;
  }

  frameAt(x: number): number {
    return this.doc.view.start + x * this.fpp;
  }

  /** The pointer's place on the surface. */
  pointIn({ clientX, clientY }: MouseEvent): { x: number; y: number } {
    const { left, top } = this.surface.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  lanes(): Lane[] {
    return layOutLanes(this.doc.channelCount, this.waveHeight, this.layered);
  }

  /** The lanes that a selection covers. */
  enabledLanes(): Lane[] {
    const lanes = this.lanes().filter((_, i) => this.doc.selection.channels[i]);
    return this.layered ? lanes.slice(0, 1) : lanes;
  }

  visibleLayers(): ViewLayer[] {
    return this.layers.filter((layer) => layer.visible?.() !== false);
  }

  /** Fits everything to the view's size. Layers call it when their share of the height changes. */
  layout(): void {
    if (!this.el.isConnected) return;
    const { width, height } = this.surface.getBoundingClientRect();
    const dpr = window.devicePixelRatio;
    this.width = Math.max(1, width);
    this.height = Math.max(1, height);
    this.#dpr = dpr;
    this.#picture.resize(this.width, this.height, dpr);
    this.#marks.resize(this.width, this.height, dpr);
    this.#ampRuler.resize(this.amp.clientWidth, this.height, dpr);
    this.#ruler.resize(this.#ruler.el.clientWidth, this.#ruler.el.clientHeight);
    this.#overview.resize(this.#overview.el.clientWidth, this.#overview.el.clientHeight);
    this.#layOutLayers();
    this.#channelButtons.update();
    this.#hud.keepInside();
    this.invalidate();
  }

  /** Has a part drawn anew at the next frame, or everything. */
  invalidate(part?: keyof DirtyFlags): void {
    if (part) this.#dirty[part] = true;
    else Object.assign(this.#dirty, everything);
    this.app.requestRender?.();
  }

  frame(): void {
    if (this.width === 0) return;
    if (window.devicePixelRatio !== this.#dpr) this.layout();
    const { app, doc } = this;
    const dirty = this.#dirty;
    if (app.engine.playing && app.active === doc) followPlayhead(app, doc, app.prefs.get('scrollWave'));
    const complete = this.#drawAudio(dirty);
    if (dirty.overlay) this.#drawOverlay();
    if (dirty.ruler) this.#ruler.draw();
    if (dirty.amp) drawAmplitudeRuler(this.#ampRuler, this.lanes(), doc.view.amp);
    for (const layer of this.visibleLayers()) layer.draw?.(dirty);
    Object.assign(dirty, nothing);
    this.#placePlayhead();
    if (!complete) this.#continueAudio();
  }

  /** Gives the GPU back while another view is on the stage, and no longer says what lies under the pointer. */
  hide(): void {
    this.app.emit('cursor-data', null);
    this.#picture.release();
    Object.assign(this.#dirty, everything);
  }

  focus(): void {
    this.surface.focus({ preventScroll: true });
  }

  destroy(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#resizing.disconnect();
    this.#picture.release();
    for (const layer of this.layers) layer.destroy?.();
  }

  /** The place near the frame that the settings let it catch on. `exclude` is a marker that is being moved. */
  snap(frame: number, { exclude, force }: { exclude?: string; force?: boolean } = {}): number {
    const { app, doc } = this;
    if (!app.prefs.get('snapping') && !force) return Math.round(frame);
    return snapFrame(frame, {
      settings: app.prefs.get('snap'),
      framesPerPixel: this.fpp,
      state: doc.state,
      markers: doc.state.markers.filter(({ id }) => id !== exclude),
      scale: timeScaleOf(app, doc.sampleRate),
      videoFrame: doc.sampleRate / getTimeFormatFrameRate(app.prefs),
    });
  }

  seek(frame: number): void {
    const { app, doc } = this;
    const target = Math.min(doc.length, Math.max(0, Math.round(frame)));
    if (app.engine.playing && app.active === doc) {
      app.engine.seek(target);
      app.transport.playStart = target;
    }
    doc.setCursor(target);
  }

  /** Selects up to the frame, from the far edge of the selection or from the cursor. */
  extendSelectionTo(frame: number): void {
    const { cursor, hasSelection, length, selection } = this.doc;
    const { start, end } = hasSelection ? selection : { start: cursor, end: cursor };
    const edge = this.snap(Math.min(length, Math.max(0, frame)));
    this.doc.setSelection(Math.abs(edge - start) < Math.abs(edge - end) ? end : start, edge);
    this.announcePlace();
  }

  /** Processes a range as one step, for the handles and knobs over the lanes. */
  async process(label: string, process: Process, range: [number, number], smooth = 0): Promise<void> {
    try {
      await applyProcess(this.doc, label, process, range, smooth);
    } catch (error) {
      this.app.notify((error as Error).message, { error: true });
    }
  }

  get selectedMarkers(): ReadonlySet<string> {
    return this.#markers.selected;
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

  moveMarker(id: string, frame: number, preview = false): void {
    this.#markers.move(id, frame, preview);
  }

  addMarker({ range = false } = {}): Marker {
    return this.#markers.add(range);
  }

  announcePlace(): void {
    this.#speech.announcePlace();
  }

  #layOutLayers(): void {
    const layers = this.visibleLayers();
    const shares = layers.reduce((sum, { share = 0 }) => sum + share, 0);
    this.waveHeight = Math.round(this.height * (1 - Math.min(largestLayerShare, shares)));
    let y = this.waveHeight;
    for (const layer of layers) {
      const height = Math.round(this.height * (layer.share ?? 0));
      layer.layout?.({ x: 0, y, width: this.width, height, dpr: this.#dpr });
      y += height;
    }
  }

  /** Draws what is made of samples. False when the time did not suffice for all their peaks. */
  #drawAudio({ wave, overview }: DirtyFlags): boolean {
    if (!wave && !overview) return true;
    this.#budget = new PeakBudget(peakBudgetMs);
    if (wave) {
      this.#drawnChannels = this.doc.selection.channels;
      this.#picture.draw(this.#budget);
    }
    if (overview) this.#overview.draw();
    return !this.#budget.exceeded;
  }

  #continueAudio(): void {
    this.#overview.forgetPeaks();
    this.invalidate('wave');
    this.invalidate('overview');
  }

  #drawOverlay(): void {
    const { start, end } = this.doc.selection;
    drawMarks(this.#marks, this);
    this.#fadeHandles.draw(this.#marks);
    this.#fadeHandles.place();
    this.#picture.light(
      Math.max(0, this.xOf(start)),
      Math.min(this.width, this.xOf(end)),
      this.enabledLanes(),
    );
    this.#hud.update();
  }

  #placePlayhead(): void {
    const { playhead } = this;
    placeMark(this.playheadEl, this.xOf(playhead), this.#marks);
    this.#ruler.placePlayhead(playhead);
    this.#overview.placePlayhead(playhead);
  }

  #followDocument(change: DocumentChange): void {
    const { kind } = change;
    this.#speech.follow(change);
    if (kind === 'cursor') this.#placePlayhead();
    else if (kind === 'rename') this.#speech.nameLanes();
    else if (kind === 'selection') this.#followSelection();
    else if (kind !== 'saved') this.invalidate();
    if (kind === 'edit' || kind === 'history') this.#channelButtons.update();
  }

  #followSelection(): void {
    const { channels } = this.doc.selection;
    this.invalidate('overlay');
    this.invalidate('ruler');
    this.invalidate('overview');
    if (channels.every((on, i) => on === this.#drawnChannels[i])) return;
    this.invalidate('wave');
    this.#channelButtons.update();
  }

  #followSize(): void {
    const { width, height } = this.surface.getBoundingClientRect();
    if (width !== this.width || height !== this.height) this.layout();
  }

  #followSetting(key: string): void {
    if (key === 'waveLayered') this.#overview.forgetPeaks();
    if (key === 'waveLayered' || key === 'waveUniqueColors') this.#channelButtons.update();
    if (key === 'hudPinned') this.#hud.updatePin();
    if (key === 'snapping') this.#showSnapping();
    this.invalidate();
  }

  #showSnapping(): void {
    setPressed(this.#snappingButton, this.app.prefs.get('snapping'));
  }
}

function cornerButton(app: App, command: string, icon: string, label: string, title = label): HTMLElement {
  const button = commandButton(app, command, icon, label, { size: 14 });
  button.title = title;
  return button;
}
