import type { PeakBudget } from '../../audio/peaks';
import { clamp } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { CrispCanvas } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import { GpuCanvas } from '../../timeline/gpu-canvas';
import { multiplesBetween, pickRulerTicks, timeScaleOf } from '../../timeline/ruler-ticks';
import { createWaveRenderer } from '../../timeline/wave-renderer';
import type { WaveStrip } from '../../timeline/wave-strip';
import { levelMarks } from './amplitude-ruler';
import type { Lane } from './lanes';
import { SelectionHighlight } from './selection-highlight';
import type { WaveformView } from './waveform-view';

const palette = ['--wave', '--wave-2', '--wave-3', '--wave-4'];
const layeredOpacity = 0.6;

/** The colour of a channel if each channel has a different one. */
export function channelColor(channel: number): string {
  return readCssVar(palette[channel % palette.length]);
}

/** Draws the waveform over a grid, and highlights the selection. */
export class WavePicture {
  readonly #grid = new CrispCanvas();
  readonly #highlight = new SelectionHighlight();
  readonly #wave = new GpuCanvas('wave-canvas', createWaveRenderer, () => this.#view.invalidate());
  readonly el = buildElement('div.wave-picture', this.#grid.el, this.#wave.el, this.#highlight.el);
  readonly #view: WaveformView;

  constructor(view: WaveformView) {
    this.#view = view;
  }

  resize(width: number, height: number, dpr: number): void {
    this.#grid.resize(width, height, dpr);
    this.#wave.resize(width, height, dpr);
  }

  draw(budget: PeakBudget): void {
    this.#drawGrid();
    const renderer = this.#wave.open();
    renderer.clear();
    const { app, doc, fpp, layered } = this.#view;
    const { dpr } = this.#grid;
    const uniqueColors = app.prefs.get('waveUniqueColors');
    for (const [i, lane] of this.#view.lanes().entries()) {
      const color = channelColor(uniqueColors ? i : 0);
      const top = Math.round(lane.top * dpr);
      const rows = Math.round(lane.bottom * dpr) - top;
      const isOn = doc.selection.channels[i];
      const strip = {
        channel: doc.state.channels[i],
        start: doc.view.start,
        framesPerPixel: fpp / dpr,
        left: 0,
        right: this.#grid.el.width,
        top,
        // With an odd number of pixel rows, silence is drawn on the middle row instead of flickering between two.
        bottom: top + rows - ((rows + 1) % 2),
        amp: doc.view.amp,
        color: isOn ? color : readCssVar('--wave-dim'),
        opacity: layered ? layeredOpacity : 1,
      };
      for (const part of isOn ? this.#withPreviewGain(strip) : [strip]) renderer.draw(part, budget);
    }
  }

  /** Splits the strip at the edges of the edit range, and applies the previewed gain inside it. */
  #withPreviewGain(strip: WaveStrip): WaveStrip[] {
    const { doc, previewGain } = this.#view;
    if (previewGain === 1) return [strip];
    const { start, framesPerPixel, right, amp } = strip;
    const [from, to] = doc
      .editRange()
      .map((frame) => clamp(Math.round((frame - start) / framesPerPixel), 0, right));
    const part = (left: number, end: number, gain = 1) => ({
      ...strip,
      ...{ left, right: end, start: start + left * framesPerPixel, amp: amp * gain },
    });
    return [part(0, from), part(from, to, previewGain), part(to, right)].filter(
      ({ left, right }) => left < right,
    );
  }

  /** Highlights the selection from `left` to `right` in the given lanes. */
  highlight(left: number, right: number, lanes: readonly Lane[]): void {
    this.#highlight.show(left, right, lanes);
  }

  /** Releases the GPU context. The next `draw` creates a new one. */
  release(): void {
    this.#wave.release();
  }

  /** The grid is below the waveform, so that its lines never hide quiet sound. */
  #drawGrid(): void {
    const { app, doc, fpp, waveHeight } = this.#view;
    const { start, end, amp } = doc.view;
    this.#grid.clear();
    for (const lane of this.#view.distinctLanes()) {
      for (const { y, mirrored = y } of levelMarks(lane, amp)) {
        this.#grid.horizontalLine(readCssVar('--grid'), y);
        this.#grid.horizontalLine(readCssVar('--grid'), mirrored);
      }
    }
    const { major } = pickRulerTicks(fpp, timeScaleOf(app, doc.sampleRate));
    for (const frame of multiplesBetween(major, start, end)) {
      this.#grid.verticalLine(readCssVar('--wave-grid'), this.#view.xOf(frame), 0, waveHeight);
    }
    for (const { top, bottom } of this.#view.distinctLanes()) {
      this.#grid.horizontalLine(readCssVar('--grid-strong'), (top + bottom) / 2);
    }
  }
}
