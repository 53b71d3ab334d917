import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { clamp } from '../../core/numbers';
import { CrispCanvas } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { type FrequencyScale, formatHz, noteOfFrequency } from '../../core/ui/plot/frequency-scale';
import { GpuCanvas } from '../../timeline/gpu-canvas';
import { type Lane, laneAt, layOutLanes } from '../view/lanes';
import type { DirtyFlags, LayerRect, ViewLayer } from '../view/layer';
import type { WaveformView } from '../view/waveform-view';
import { colorLookupTable } from './color-maps';
import { SpectralDivider } from './divider';
import { FrequencyRuler } from './frequency-ruler';
import { drawBrush, drawSpectralOverlay } from './overlay';
import { PitchContour } from './pitch-contour';
import { SpectrogramRenderer } from './renderer';
import { getSpectralSettings } from './settings';
import { openSpectralSettingsMenu } from './settings-menu';
import type { SpectralPosition, SpectralViewport } from './viewport';
import './spectral.css';
import { type SpectrogramView, TileLoader } from './tile-loader';
import { SpectralDrag } from './tool-drag';
import { isSpectralTool } from './tools';
import { visibleFrequencyScale } from './view-range';

/** The spectral frequency display: a layer below the waveform with a spectrogram of each channel. */
export class SpectralLayer implements ViewLayer, SpectralViewport {
  readonly id = 'spectral';
  readonly app: App;
  readonly view: WaveformView;
  readonly doc: AudioDocument;
  readonly #gpu = new GpuCanvas(
    'spec-gl',
    (canvas, redraw) => new SpectrogramRenderer(canvas, redraw),
    () => this.#onContextLost(),
  );
  readonly #overlay = new CrispCanvas('spec-overlay');
  readonly #readout = buildElement('div.spec-readout', { hidden: true, 'aria-hidden': 'true' });
  readonly #settingsButton: HTMLButtonElement;
  readonly #divider: SpectralDivider;
  readonly #ruler: FrequencyRuler;
  readonly #pitch = new PitchContour(this);
  readonly #tiles: TileLoader;
  readonly #subscriptions: (() => void)[];
  /** Null while the view is hidden, and if it can't be created. */
  #renderer: SpectrogramRenderer | null = null;
  #rect: LayerRect | null = null;
  /** The parts to redraw, in addition to the dirty flags of the view. */
  #dirty = { spectrogram: true, overlay: true };
  #drag: SpectralDrag | null = null;
  #hover: SpectralPosition | null = null;

  constructor(view: WaveformView) {
    const { app, doc, surface, amp } = view;
    this.app = app;
    this.view = view;
    this.doc = doc;
    this.#tiles = new TileLoader({
      createTile: (bytes, bins, cols) => this.#renderer?.createTile(bytes, bins, cols) ?? null,
      deleteTile: (texture) => this.#renderer?.deleteTile(texture),
      onChange: () => this.invalidate(),
    });
    this.#divider = new SpectralDivider(view);
    this.#ruler = new FrequencyRuler(this);
    this.#settingsButton = buildIconButton('sliders-horizontal', 'Spectral display settings', {
      size: 13,
      'aria-haspopup': 'menu',
      onclick: () => this.openSettings(),
    });
    this.#settingsButton.classList.add('spec-settings');
    this.#gpu.el.classList.add('spec-picture');
    view.overlay.before(this.#gpu.el);
    view.playheadEl.before(this.#overlay.el);
    surface.append(this.#readout, this.#divider.el);
    amp.append(this.#ruler.canvas.el, this.#ruler.hitArea, this.#settingsButton);

    const redrawIfShown = (document: unknown) => {
      if (document === doc) this.invalidate();
    };
    const leave = () => this.#setHover(null);
    surface.addEventListener('pointerleave', leave);
    this.#subscriptions = [
      app.on('spectral-selection', redrawIfShown),
      app.on('spectral-range', redrawIfShown),
      app.on('tool', () => this.invalidate()),
      app.on('prefs', (key) => {
        if (key === 'spectralDisplay') this.sync();
        else if (key === 'spectralSettings' && this.#rect?.height !== this.#targetHeight) view.layout();
      }),
    ];
  }

  get share(): number {
    return this.#divider.share;
  }

  visible(): boolean {
    return this.app.prefs.get('spectralDisplay');
  }

  /** Shows or hides all elements of the display, depending on the setting. */
  sync(): void {
    const hidden = !this.visible();
    for (const element of [
      this.#gpu.el,
      this.#overlay.el,
      this.#divider.el,
      this.#ruler.canvas.el,
      this.#ruler.hitArea,
      this.#settingsButton,
    ]) {
      element.hidden = hidden;
    }
    if (hidden) {
      this.#rect = null;
      this.#setHover(null);
      this.hide();
    }
    this.view.layout();
  }

  layout(rect: LayerRect): void {
    const { y, width, height, dpr } = rect;
    this.#rect = rect;
    for (const { style } of [this.#gpu.el, this.#overlay.el, this.#ruler.canvas.el]) style.top = `${y}px`;
    this.#gpu.resize(width, height, dpr);
    this.#overlay.resize(width, height, dpr);
    this.#ruler.canvas.resize(this.view.amp.clientWidth, height, dpr);
    this.#ruler.hitArea.style.top = `${y + 22}px`;
    this.#settingsButton.style.top = `${y + 2}px`;
    this.#readout.style.top = `${y + 4}px`;
    this.#divider.place(y);
    this.#dirty = { spectrogram: true, overlay: true };
  }

  draw(dirty: Readonly<DirtyFlags>): void {
    if (!this.#rect) return;
    const { spectrogram, overlay } = this.#dirty;
    this.#dirty = { spectrogram: false, overlay: false };
    if (spectrogram || dirty.wave) this.#drawSpectrogram();
    if (!(spectrogram || overlay || Object.values(dirty).includes(true))) return;
    drawSpectralOverlay(this.#overlay, this, {
      available: this.#renderer?.available ?? false,
      drag: this.#drag,
    });
    if (this.app.prefs.get('spectralPitch')) {
      this.#pitch.draw(this.#overlay);
      this.#pitch.update();
    }
    if (this.#hover) drawBrush(this.#overlay, this, this.#hover);
    this.#ruler.draw();
  }

  lanes(): Lane[] {
    return this.#rect ? layOutLanes(this.doc.channelCount, { top: 0, bottom: this.#rect.height }) : [];
  }

  scale(): FrequencyScale {
    return visibleFrequencyScale(this.app, this.doc);
  }

  positionAt(event: MouseEvent, within?: Lane): SpectralPosition | null {
    if (!this.#rect) return null;
    const point = this.view.pointIn(event);
    const yInLayer = point.y - this.#rect.y;
    const y = within ? clamp(yInLayer, within.top, within.bottom) : yInLayer;
    if (y < 0) return null;
    const lanes = this.lanes();
    const lane = within ?? lanes.at(laneAt(lanes, y))!;
    const height = Math.min(1, Math.max(0, (lane.bottom - y) / (lane.bottom - lane.top)));
    return {
      x: point.x,
      y,
      lane,
      frame: this.view.frameAt(point.x),
      frequency: this.scale().toHz(height),
    };
  }

  get started(): boolean | undefined {
    return this.#drag?.started;
  }

  pointer(event: PointerEvent, phase: 'down' | 'move' | 'up' | 'cancel'): boolean {
    // During a drag, the position is clamped to the lane: beyond its edge, the drag still selects in time.
    const position = this.positionAt(event, this.#drag?.lane);
    if (phase === 'down') {
      const { tool } = this.app;
      if (!position || !isSpectralTool(tool)) return false;
      this.#drag = new SpectralDrag(this, tool, position, event);
      addEventListener('keydown', this.#cancelDragOnEscape, true);
    } else if (phase === 'move') {
      if (position) this.#drag?.move(position);
    } else {
      const finished = this.#drag;
      this.#drag = null;
      removeEventListener('keydown', this.#cancelDragOnEscape, true);
      if (phase === 'up') finished?.end();
    }
    this.#setHover(position);
    this.#redrawOverlay();
    return true;
  }

  /** Escape cancels the drag. */
  #cancelDragOnEscape = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape' || !this.#drag) return;
    event.preventDefault();
    event.stopPropagation();
    this.#drag = null;
    this.#redrawOverlay();
  };

  cursor(event: PointerEvent): string | undefined {
    const position = this.positionAt(event);
    this.#setHover(position);
    const { tool } = this.app;
    if (!position || !isSpectralTool(tool)) return undefined;
    return tool === 'marquee' || tool === 'lasso' ? 'crosshair' : 'none';
  }

  invalidate(): void {
    this.#dirty = { spectrogram: true, overlay: true };
    this.app.requestRender?.();
  }

  openSettings(): void {
    openSpectralSettingsMenu(this.app, this.#settingsButton);
  }

  hide(): void {
    this.#tiles.clear();
    this.#gpu.release();
    this.#renderer = null;
    this.#dirty = { spectrogram: true, overlay: true };
  }

  destroy(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#pitch.destroy();
    this.hide();
  }

  get #targetHeight(): number {
    return Math.round(this.view.height * this.share);
  }

  #drawSpectrogram(): void {
    const { app, doc, view } = this;
    const { fft, window, map, minDb, maxDb } = getSpectralSettings(app.prefs);
    const renderer = this.#openRenderer();
    if (!renderer?.available) return;
    const { start, end } = doc.view;
    const tileView: SpectrogramView = {
      channels: doc.state.channels,
      start,
      end,
      framesPerPixel: view.fpp,
      fft,
      window,
    };
    const tiles = this.#tiles.find(tileView);
    renderer.draw({
      lanes: this.lanes().map((lane, i) => ({ ...lane, tiles: tiles[i] })),
      start,
      framesPerPixel: view.fpp,
      scale: this.scale(),
      nyquist: doc.sampleRate / 2,
      range: [minDb, maxDb],
      colors: colorLookupTable(map, document.documentElement.dataset.themeResolved === 'light'),
    });
    this.#tiles.load(tileView);
  }

  #openRenderer(): SpectrogramRenderer | null {
    try {
      this.#renderer = this.#gpu.open();
    } catch (error) {
      console.error('[spectral]', error);
      this.#renderer = null;
    }
    return this.#renderer;
  }

  /** Deletes all tiles, since their textures are lost with the GPU context. */
  #onContextLost(): void {
    this.#tiles.clear();
    this.invalidate();
  }

  #redrawOverlay(): void {
    this.#dirty.overlay = true;
    this.app.requestRender?.();
  }

  /** Shows the frequency under the pointer and the outline of the brush. */
  #setHover(position: SpectralPosition | null): void {
    const hasBrush = this.app.tool === 'brush' || this.app.tool === 'heal';
    const brushMoved = position ? hasBrush : this.#hover !== null;
    this.#hover = position;
    this.#readout.hidden = !position;
    if (position) {
      const note = noteOfFrequency(position.frequency);
      this.#readout.textContent = formatHz(position.frequency) + (note ? `  ${note.name}` : '');
    }
    if (brushMoved) this.#redrawOverlay();
  }
}
