import { PeakBudget } from '../../audio/peaks';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import type { DocumentChange } from '../../core/documents/document';
import { failureText } from '../../core/failure-text';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { oncePerFrame } from '../../core/ui/frames';
import { buildIconButton } from '../../core/ui/icon-button';
import type { EffectTrial } from '../../effect-ui/dialog/effect-dialog';
import { renderEffect } from '../../effects/apply/render-effect';
import { GpuCanvas } from '../../timeline/gpu-canvas';
import { createWaveRenderer } from '../../timeline/wave-renderer';
import { getSpectralSelection } from '../spectral/selection';
import { layOutLanes } from '../view/lanes';
import './preview-editor.css';
import { previewRange } from './preview-range';

/** How long values, and the view, have to rest before the preview follows. */
const valuesRestMs = 250;
const viewRestMs = 120;
/** What a frame may spend on peaks. */
const peakBudgetMs = 12;

/** What the frames in view would become, and how many there would be. */
interface Rendered {
  readonly channels: readonly SampleChannel[];
  readonly span: number;
}

/** Shows below the waveform what an effect would make of it, while the effect is being set up. */
export class PreviewEditor {
  readonly el: HTMLElement;
  readonly #app: App;
  readonly #name = buildElement('span.name');
  readonly #status = buildElement('span', { role: 'status' });
  readonly #surface = buildElement('div.preview-surface');
  readonly #redraw = oncePerFrame(() => this.#draw());
  readonly #wave = new GpuCanvas('preview-canvas', createWaveRenderer, this.#redraw);
  #trial: EffectTrial | null = null;
  #result: Rendered | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #rendering: AbortController | null = null;
  /** The effect was seen to make audio longer or shorter. */
  #changesLength = false;
  /** The user has closed the strip: it comes back with the next effect. */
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
    app.on('effect-values', (trial) => this.#follow(trial));
    app.on('doc-change', (document, change) => {
      if (document === this.#trial?.doc) this.#followDocument(change);
    });
    app.on('prefs', (key) => {
      if (['previewEditor', 'previewAuto', 'previewAutoMode'].includes(key)) this.#sync();
    });
  }

  #follow(trial: EffectTrial | null): void {
    const before = this.#trial;
    this.#trial = trial;
    if (!trial) {
      this.#rendering?.abort();
      clearTimeout(this.#timer);
      this.#result = null;
    }
    const other = before?.def !== trial?.def || before?.doc !== trial?.doc;
    if (other) this.#changesLength = this.#isDismissed = false;
    this.#sync();
    if (trial) this.#renderIn(other ? 0 : valuesRestMs);
  }

  #followDocument({ kind }: DocumentChange): void {
    if (kind === 'view') this.#renderIn(viewRestMs);
    else if (kind === 'selection' || kind === 'edit' || kind === 'history') this.#renderIn(valuesRestMs);
  }

  #dismiss(): void {
    this.#app.prefs.set('previewEditor', false);
    this.#isDismissed = true;
    this.#sync();
  }

  get #wanted(): boolean {
    if (this.#isDismissed) return false;
    const { prefs } = this.#app;
    const byItself = this.#changesLength || prefs.get('previewAutoMode') === 'any';
    return this.#trial !== null && (prefs.get('previewEditor') || (prefs.get('previewAuto') && byItself));
  }

  /** Shows or hides the strip as the effect and the settings want it. */
  #sync(): void {
    const hidden = !this.#wanted;
    const changed = this.el.hidden !== hidden;
    this.el.hidden = hidden;
    if (hidden) this.#wave.release();
    else this.#redraw();
    if (changed && !hidden) this.#renderIn(0);
  }

  #renderIn(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#render(), delay);
  }

  async #render(): Promise<void> {
    this.#rendering?.abort();
    const trial = this.#trial;
    if (!trial || !this.#worthRendering(trial)) return;
    const { def, values, doc } = trial;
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
      const longer = rendered.length - (end - start);
      const span = view[1] - view[0] + longer;
      const channels = after.channels.map((channel) => channel.slice(view[0], view[0] + Math.max(1, span)));
      const time = this.#app.formatLength(Math.abs(longer), sampleRate);
      this.#show({ channels, span }, longer === 0 ? '' : `Length ${longer > 0 ? '+' : '-'}${time}`);
      if (longer !== 0 && !this.#changesLength) {
        this.#changesLength = true;
        this.#sync();
      }
    } catch (error) {
      if (signal.aborted || isCancellation(error)) return;
      this.#show(null, failureText(error, 'The preview could not be rendered.'));
    }
  }

  /** Out of sight, only what may change the length is worth the work: the strip then opens by itself. */
  #worthRendering({ def }: EffectTrial): boolean {
    return !this.el.hidden || (this.#app.prefs.get('previewAuto') && def.run !== undefined);
  }

  #show(result: Rendered | null, status: string): void {
    this.#result = result;
    this.#status.textContent = status;
    this.#redraw();
  }

  /** Draws what was rendered, lined up with the lanes above. */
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
    if (!this.#result || !this.#trial) return;
    const { channels, span } = this.#result;
    const budget = new PeakBudget(peakBudgetMs);
    layOutLanes(channels.length, { top: 0, bottom: height }).forEach(({ top, bottom }, c) => {
      renderer.draw(
        {
          channel: channels[c],
          start: 0,
          framesPerPixel: Math.max(0.001, span / (width * dpr)),
          left: 0,
          right: Math.round(width * dpr),
          top: Math.round(top * dpr),
          bottom: Math.round(bottom * dpr),
          amp: this.#trial!.doc.view.amp,
          color: readCssVar('--wave'),
        },
        budget,
      );
    });
    if (budget.exceeded) this.#redraw();
  }
}
