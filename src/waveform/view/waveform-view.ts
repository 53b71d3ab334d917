import { isNotRecording } from '../../audio/audio-command';
import type { AudioDocument } from '../../audio/audio-document';
import { loadDspScan } from '../../audio/dsp-scan';
import { applyProcess } from '../../audio/long-edit';
import { PeakBudget } from '../../audio/peaks';
import type { Process } from '../../audio/processing';
import type { App } from '../../core/app';
import type { DocumentChange } from '../../core/documents/document';
import { failureText } from '../../core/failure-text';
import { commandButton, setPressed, withShortcut } from '../../core/shell/command-buttons';
import { CrispCanvas } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import { getTimeFormatFrameRate } from '../../core/ui/time-format';
import type { CommandAction, EffectAction } from '../../effect-ui/favorites/favorite';
import { timeScaleOf } from '../../timeline/ruler-ticks';
import { TimelineEditor } from '../../timeline/timeline-editor';
import { drawAmplitudeRuler } from './amplitude-ruler';
import { ChannelButtons } from './channel-buttons';
import { FadeHandles } from './fade-handles';
import { FileOverview } from './file-overview';
import { attachLanePointer } from './lane-pointer';
import { type Lane, layOutLanes } from './lanes';
import type { DirtyFlags, ViewExtension, ViewLayer } from './layer';
import { LevelHud } from './level-hud';
import { drawMarks } from './marks';
import { snapFrame } from './snap';
import { WavePicture } from './wave-picture';
import './waveform-view.css';

declare module '../../core/services' {
  interface AppEvents {
    /** A fade handle or the knob of the HUD has edited a range. */
    'manual-edit': [
      document: AudioDocument,
      as: EffectAction | CommandAction,
      range: readonly [start: number, end: number],
    ];
  }
}

/** The time budget for computing peaks in a display frame, which keeps the page responsive when a long file opens. */
const peakBudgetMs = 12;
/** Leaves at least 15 % of the height to the waveform. */
const maxLayerShare = 0.85;
/** The factor of the vertical zoom per pixel of the wheel. */
const zoomPerPixel = 1.0015;

const texts = {
  role: 'waveform editor',
  title: 'Waveform of',
  hint: 'Arrow keys move the playhead. Shift with arrows extends the selection. Space plays.',
};

/** The editor of an audio document, with a lane for each channel. Other features add layers below the lanes. */
export class WaveformView extends TimelineEditor<AudioDocument, 'wave' | 'amp'> {
  /** Attached to each new view. Features register theirs at start-up. */
  static readonly extensions: ViewExtension[] = [];

  readonly layers: ViewLayer[] = [];
  /** The column beside the lanes, for vertical rulers. */
  readonly amp = buildElement('div.amplitude-column');
  /** The height of the waveform above the layers, in layout pixels. */
  waveHeight = 0;

  protected override readonly scrollSetting = 'scrollWave';
  readonly #picture = new WavePicture(this);
  readonly #fileOverview = new FileOverview(this.doc);
  readonly #ampRuler = new CrispCanvas();
  readonly #channelButtons = new ChannelButtons(this);
  readonly #fadeHandles = new FadeHandles(this);
  readonly #hud = new LevelHud(this);
  readonly #snappingButton = cornerButton(this.app, 'edit.snapping', 'magnet', 'Snapping');
  readonly #markerButton = cornerButton(this.app, 'marker.add', 'marker-add', 'Add cue marker');
  #budget = new PeakBudget(0);
  /** The enabled channels when the waveform was last drawn. */
  #drawnChannels: readonly boolean[] = [];

  constructor(app: App, doc: AudioDocument) {
    super(app, doc, texts, ['wave', 'amp']);
    loadDspScan();
    this.surface.append(
      this.#picture.el,
      this.overlay,
      this.playheadEl,
      ...this.#fadeHandles.elements,
      this.#hud.el,
    );
    this.amp.append(this.#ampRuler.el, this.#channelButtons.el);
    this.el.classList.add('waveform-view');
    this.el.append(
      this.overview.el,
      buildElement('div.corner', cornerButton(app, 'view.zoomFull', 'zoom-full', 'Zoom Out Full (All Axes)')),
      this.ruler.el,
      buildElement('div.corner', this.#snappingButton, this.#markerButton),
      this.surface,
      this.amp,
    );
    attachLanePointer(this);
    this.#updateSnappingButton();
    this.#updateButtonTitles();
    for (const extension of WaveformView.extensions) extension.attach(this);
  }

  /** Whether all channels are drawn on top of each other. */
  get layered(): boolean {
    return this.app.prefs.get('waveLayered') && this.doc.channelCount > 1;
  }

  lanes(): Lane[] {
    return layOutLanes(this.doc.channelCount, { top: 0, bottom: this.waveHeight }, this.layered);
  }

  /** The lanes at different positions: layered channels share one. */
  distinctLanes(): Lane[] {
    return this.layered ? this.lanes().slice(0, 1) : this.lanes();
  }

  /** The distinct lanes whose channels are enabled, and therefore show the selection. */
  enabledLanes(): Lane[] {
    return this.distinctLanes().filter((_, i) => this.layered || this.doc.selection.channels[i]);
  }

  visibleLayers(): ViewLayer[] {
    return this.layers.filter((layer) => layer.visible?.() !== false);
  }

  snap(frame: number, { exclude, force }: { exclude?: string; force?: boolean } = {}): number {
    const { app, doc } = this;
    if (!app.prefs.get('snapping') && !force) return Math.round(frame);
    return snapFrame(frame, {
      settings: app.prefs.get('snap'),
      framesPerPixel: this.fpp,
      state: doc.state,
      markers: doc.state.markers.filter(({ id }) => id !== exclude),
      scale: timeScaleOf(app, doc.sampleRate),
      framesPerVideoFrame: doc.sampleRate / getTimeFormatFrameRate(app.prefs),
    });
  }

  /** The linear gain that the HUD previews for the edit range. */
  get previewGain(): number {
    return this.#hud.previewGain;
  }

  /**
   * Processes a range as one undo step, for the handles and the knob over the lanes. Favorites record it `as` the
   * equivalent command or effect.
   */
  async process(
    label: string,
    process: Process,
    range: [number, number],
    { as, ...options }: { as: EffectAction | CommandAction; smooth?: number; unfiltered?: boolean },
  ): Promise<void> {
    if (!isNotRecording(this.doc, this.app)) {
      this.app.notify(`${label} can be applied when the recording has ended.`, { error: true });
      return;
    }
    try {
      if (await applyProcess(this.doc, label, process, range, options))
        this.app.emit('manual-edit', this.doc, as, range);
    } catch (error) {
      this.app.notify(failureText(error), { error: true });
    }
  }

  /**
   * Releases the GPU context while another document's view is shown, and clears the level under the pointer from the
   * status bar.
   */
  hide(): void {
    this.app.emit('cursor-data', null);
    this.#hud.reset();
    this.#picture.release();
    for (const layer of this.layers) layer.hide?.();
    this.invalidate();
  }

  override destroy(): void {
    super.destroy();
    this.#picture.release();
    for (const layer of this.layers) layer.destroy?.();
  }

  protected override onResize(): void {
    const { dpr } = this.marks;
    this.#picture.resize(this.width, this.height, dpr);
    this.#ampRuler.resize(this.amp.clientWidth, this.height, dpr);
    this.#layOutLayers();
    this.#channelButtons.update();
    this.#hud.clampPosition();
  }

  protected override draw(dirty: Readonly<DirtyFlags>): void {
    this.#budget = new PeakBudget(peakBudgetMs);
    if (dirty.wave) {
      this.#drawnChannels = this.doc.selection.channels;
      this.#picture.draw(this.#budget);
    }
    if (dirty.overlay) this.#drawOverlay();
    if (dirty.amp) drawAmplitudeRuler(this.#ampRuler, this.distinctLanes(), this.doc.view.amp);
    super.draw(dirty);
    for (const layer of this.visibleLayers()) layer.draw?.(dirty);
    if (this.#budget.exceeded) this.#continuePeaks();
  }

  override overviewPeaks(columns: number, frames: number): Float32Array[] {
    return this.#fileOverview.read(columns, frames, this.layered, this.#budget);
  }

  protected override onAltWheel(pixels: number): void {
    this.doc.setAmp(this.doc.view.amp * zoomPerPixel ** -pixels);
  }

  protected override onDocumentChange(change: DocumentChange): void {
    super.onDocumentChange(change);
    const { kind } = change;
    const { channels } = this.doc.selection;
    const channelsChanged = kind === 'selection' && channels.some((on, i) => on !== this.#drawnChannels[i]);
    if (channelsChanged) this.invalidate('wave');
    if (channelsChanged || kind === 'edit' || kind === 'history') this.#channelButtons.update();
  }

  protected override onSettingChange(key: string): void {
    super.onSettingChange(key);
    if (key === 'waveLayered') this.overview.invalidatePeaks();
    if (key === 'waveLayered' || key === 'waveUniqueColors') this.#channelButtons.update();
    if (key === 'hudPinned') this.#hud.updatePin();
    if (key === 'snapping') this.#updateSnappingButton();
    if (key === 'shortcuts') this.#updateButtonTitles();
  }

  #layOutLayers(): void {
    const layers = this.visibleLayers();
    const shares = layers.reduce((sum, { share = 0 }) => sum + share, 0);
    this.waveHeight = Math.round(this.height * (1 - Math.min(maxLayerShare, shares)));
    let y = this.waveHeight;
    for (const layer of layers) {
      const height = Math.round(this.height * (layer.share ?? 0));
      layer.layout?.({ x: 0, y, width: this.width, height, dpr: this.marks.dpr });
      y += height;
    }
  }

  /** Redraws in the next display frame, to compute the peaks that exceeded the time budget. */
  #continuePeaks(): void {
    this.overview.invalidatePeaks();
    this.invalidate('wave', 'overview');
  }

  #drawOverlay(): void {
    const { start, end } = this.doc.selection;
    drawMarks(this.marks, this);
    this.#fadeHandles.draw(this.marks);
    this.#fadeHandles.place();
    this.#picture.highlight(
      Math.max(0, this.xOf(start)),
      Math.min(this.width, this.xOf(end)),
      this.enabledLanes(),
    );
    this.#hud.update();
  }

  #updateSnappingButton(): void {
    setPressed(this.#snappingButton, this.app.prefs.get('snapping'));
  }

  #updateButtonTitles(): void {
    this.#snappingButton.title = withShortcut(this.app, 'Toggle snapping', 'edit.snapping');
    this.#markerButton.title = withShortcut(this.app, 'Add cue marker', 'marker.add');
  }
}

function cornerButton(app: App, command: string, icon: string, label: string): HTMLElement {
  return commandButton(app, command, icon, label, { size: 14 });
}
