import { PeakBudget } from '../../audio/peaks';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import type { DocumentChange } from '../../core/documents/document';
import { failureText } from '../../core/failure-text';
import { oncePerFrame } from '../../core/ui/animation-frames';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import type { EffectDraft } from '../../effect-ui/dialog/effect-dialog';
import { renderEffect } from '../../effects/apply/render-effect';
import { GpuCanvas } from '../../timeline/gpu-canvas';
import { createWaveRenderer } from '../../timeline/wave-renderer';
import { getSpectralSelection } from '../spectral/selection';
import { layOutLanes } from '../view/lanes';
import './preview-editor.css';
import { previewRange } from './preview-range';

/** The debounce times after a change of the effect's values and of the view. */
const valuesDebounceMs = 250;
const viewDebounceMs = 120;
/** The time budget for computing peaks in a display frame. */
const peakBudgetMs = 12;

/** The visible range after the effect. `length` is 0 if the effect would delete all of it. */
interface RenderedPreview {
  readonly channels: readonly SampleChannel[];
  readonly length: number;
}

/** Previews the result of an effect below the waveform while its dialog is open. */
export class PreviewEditor {
  readonly el: HTMLElement;
  readonly #app: App;
  readonly #name = buildElement('span.name');
  readonly #status = buildElement('span', { role: 'status' });
  readonly #surface = buildElement('div.preview-surface');
  readonly #redraw = oncePerFrame(() => this.#draw());
  readonly #wave = new GpuCanvas('preview-canvas', createWaveRenderer, this.#redraw);
  #draft: EffectDraft | null = null;
  #result: RenderedPreview | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #rendering: AbortController | null = null;
  /** Whether a preview has shown that the effect changes the length. */
  #changesLength = false;
  /** Whether the user has closed the preview. It opens again with the next effect. */
  #isDismissed = false;

  constructor(app: App) {
    this.#app = app;
    this.#surface.append(this.#wave.el);
    this.el = buildElement(
      'section.preview-editor',
      { 'aria-label': 'Preview Editor', hidden: true },
      buildElement(
        'header',
        buildElement('span', 'Preview'),
        this.#name,
        this.#status,
        buildIconButton('x', 'Hide the Preview Editor', {
          size: 13,
          title: 'Hide Preview Editor',
          dataset: { besideDialog: '' },
          onclick: () => this.#dismiss(),
        }),
      ),
      this.#surface,
    );
    new ResizeObserver(this.#redraw).observe(this.#surface);
    window.addEventListener('themechange', this.#redraw);
    app.on('effect-values', (draft) => this.#setDraft(draft));
    app.on('doc-change', (document, change) => {
      if (document === this.#draft?.doc) this.#onDocumentChange(change);
    });
    app.on('prefs', (key) => {
      if (['previewEditor', 'previewAuto', 'previewAutoMode'].includes(key)) this.#updateVisibility();
    });
  }

  #setDraft(draft: EffectDraft | null): void {
    const before = this.#draft;
    this.#draft = draft;
    if (!draft) {
      this.#rendering?.abort();
      clearTimeout(this.#timer);
      this.#result = null;
    }
    const isOtherEffect = before?.def !== draft?.def || before?.doc !== draft?.doc;
    if (isOtherEffect) this.#changesLength = this.#isDismissed = false;
    this.#updateVisibility();
    if (draft) this.#scheduleRender(isOtherEffect ? 0 : valuesDebounceMs);
  }

  #onDocumentChange({ kind }: DocumentChange): void {
    if (kind === 'view') this.#scheduleRender(viewDebounceMs);
    else if (kind === 'selection' || kind === 'edit' || kind === 'history')
      this.#scheduleRender(valuesDebounceMs);
  }

  #dismiss(): void {
    this.#app.prefs.set('previewEditor', false);
    this.#isDismissed = true;
    this.#updateVisibility();
  }

  get #isShown(): boolean {
    if (this.#isDismissed) return false;
    const { prefs } = this.#app;
    const opensAutomatically = this.#changesLength || prefs.get('previewAutoMode') === 'any';
    return (
      this.#draft !== null && (prefs.get('previewEditor') || (prefs.get('previewAuto') && opensAutomatically))
    );
  }

  /** Shows or hides the preview, depending on the effect and the settings. */
  #updateVisibility(): void {
    const hidden = !this.#isShown;
    const changed = this.el.hidden !== hidden;
    this.el.hidden = hidden;
    if (hidden) this.#wave.release();
    else this.#redraw();
    if (changed && !hidden) this.#scheduleRender(0);
  }

  #scheduleRender(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#render(), delay);
  }

  async #render(): Promise<void> {
    this.#rendering?.abort();
    const draft = this.#draft;
    if (!draft || !this.#needsRendering(draft)) return;
    const { def, values, doc } = draft;
    this.#name.textContent = def.name;
    const { view, range, tooLong } = previewRange(doc) ?? {};
    if (!view || !range) {
      this.#show(null, tooLong ? 'Zoom in or select less to preview.' : 'Nothing to preview here.');
      return;
    }
    this.#status.textContent = 'Rendering...';
    const rendering = new AbortController();
    this.#rendering = rendering;
    const { signal } = rendering;
    try {
      const [start, end] = range;
      const { state, channelMask: mask, sampleRate } = doc;
      const rendered = await renderEffect({ def, values, state, start, end, mask, signal, doc });
      const selection = getSpectralSelection(this.#app, doc);
      let after = rendered.state;
      if (selection) {
        const { restrictEditToSpectralSelection } = await import('../spectral/masked-edit');
        after = await restrictEditToSpectralSelection(state, after, selection, { signal, range });
      }
      if (signal.aborted) return;
      const addedFrames = rendered.length - (end - start);
      const length = view[1] - view[0] + addedFrames;
      const channels = after.channels.map((channel) => channel.slice(view[0], view[0] + Math.max(1, length)));
      const time = this.#app.formatLength(Math.abs(addedFrames), sampleRate);
      this.#show(
        { channels, length },
        addedFrames === 0 ? '' : `Length ${addedFrames > 0 ? '+' : '-'}${time}`,
      );
      if (addedFrames !== 0 && !this.#changesLength) {
        this.#changesLength = true;
        this.#updateVisibility();
      }
    } catch (error) {
      if (signal.aborted || isCancellation(error)) return;
      this.#show(null, failureText(error, 'The preview could not be rendered.'));
    }
  }

  /**
   * A hidden preview is only rendered for effects that may change the length, since it opens automatically for these.
   */
  #needsRendering({ def }: EffectDraft): boolean {
    return !this.el.hidden || (this.#app.prefs.get('previewAuto') && def.run !== undefined);
  }

  #show(result: RenderedPreview | null, status: string): void {
    this.#result = result;
    this.#status.textContent = status;
    this.#redraw();
  }

  /** Draws the result, horizontally aligned with the lanes above. */
  #draw(): void {
    if (this.el.hidden) return;
    const strip = this.#surface.getBoundingClientRect();
    const lanes = this.#app.currentView?.surface?.getBoundingClientRect();
    const left = lanes?.width ? Math.max(0, lanes.left - strip.left) : 0;
    const width = Math.max(1, Math.min(strip.width - left, lanes?.width || strip.width));
    const height = Math.max(1, strip.height);
    const dpr = window.devicePixelRatio;
    this.#wave.el.style.left = `${left}px`;
    this.#wave.resize(width, height, dpr);
    const renderer = this.#wave.open();
    renderer.clear();
    if (!this.#result || !this.#draft) return;
    const { channels, length } = this.#result;
    const budget = new PeakBudget(peakBudgetMs);
    layOutLanes(channels.length, { top: 0, bottom: height }).forEach(({ top, bottom }, c) => {
      renderer.draw(
        {
          channel: channels[c],
          start: 0,
          framesPerPixel: Math.max(0.001, length / (width * dpr)),
          left: 0,
          right: Math.round(width * dpr),
          top: Math.round(top * dpr),
          bottom: Math.round(bottom * dpr),
          amp: this.#draft!.doc.view.amp,
          color: readCssVar('--wave'),
        },
        budget,
      );
    });
    if (budget.exceeded) this.#redraw();
  }
}
