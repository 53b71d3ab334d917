/*
 * Shows how alike the two output channels are on a bar that turns vertical in a tall panel. Each
 * block from the tap updates the smoothed correlation and the held minimum, then asks for a
 * redraw. `draw` paints the bar through a `MeterBar` made for that frame, updates the text and the
 * ARIA values, and after playback keeps itself going through `decay` until the signal state is
 * reset.
 */
import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { readCssVar } from '../../core/ui/colors';
import { canvasLabelFont } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import { createPlot } from '../../core/ui/plot/plot';
import { createTapClient } from '../tap';
import {
  correlateNewest,
  describeCorrelation,
  formatCorrelation,
  formatSignedCorrelation,
} from './correlation';
import { layOutPhaseMeter, type PhaseMeterLayout } from './meter-layout';
import './phase.css';

/** The hold time of the lowest correlation, in ms. */
const holdMs = 2500;
/** The minimum time between two values for screen readers, in ms. */
const announcementIntervalMs = 1000;

export interface PhaseMeterPanel extends PanelInstance {
  resetHold(): void;
}

/** Shows the phase correlation of the output on a bar from -1 to +1, and holds its lowest value. */
export function createPhaseMeterPanel(app: App): PhaseMeterPanel {
  const { engine } = app;
  let correlation = 0;
  let hasSignal = false;
  // The lowest recent value and when it was set. Null before the first block, after a reset and
  // once the decay has ended.
  let hold: { value: number; time: number } | null = null;
  // Negative infinity lets the next announcement through at once.
  let lastAnnouncement = Number.NEGATIVE_INFINITY;

  const plot = createPlot('phase-meter', 'Phase correlation', draw);
  plot.el.setAttribute('role', 'meter');
  Object.assign(plot.el, { ariaValueMin: '-1', ariaValueMax: '1', ariaValueNow: '0' });
  const value = buildElement('span.correlation', { 'aria-hidden': 'true', translate: 'no' }, '0.00');
  const el = buildElement('div.phase-meter-panel', plot.el, value);
  let vertical = false;
  new ResizeObserver(() => {
    // A panel 100 px wide turns vertical above a height of 140 px.
    vertical = el.clientHeight > 1.4 * el.clientWidth;
    el.classList.toggle('vertical', vertical);
    plot.redraw();
  }).observe(el);

  const tap = createTapClient(app, (samples) => {
    const now = performance.now();
    const latest = correlateNewest(samples);
    // The first block after silence is taken as it is, so the bar doesn't creep up from 0. Later
    // blocks count 30%: from 1, a block of -1 gives 0.4.
    correlation = hasSignal ? 0.7 * correlation + 0.3 * latest : latest;
    hasSignal = true;
    // An equal value also renews the hold time. After 2500 ms without a value as low, the current
    // one replaces the hold even if it is higher, so a held -0.4 can give way to 0.6.
    if (!hold || correlation <= hold.value || now - hold.time > holdMs)
      hold = { value: correlation, time: now };
    plot.redraw();
  });

  function draw(context: CanvasRenderingContext2D, width: number, height: number): void {
    const bar = new MeterBar(context, layOutPhaseMeter(width, height, vertical));
    bar.drawScale(hasSignal);
    if (hasSignal) bar.drawValue(correlation);
    // The gaps are drawn after the value, which would cover them otherwise, and before the marks,
    // which stay unbroken.
    bar.drawSegments();
    bar.drawMark(0, 0.004, '--text-dim');
    if (hasSignal) {
      bar.drawMark(correlation, 0.008, '--text-strong');
      if (hold) bar.drawMark(hold.value, 0.006, '--hot');
    }
    value.textContent = formatSignedCorrelation(correlation);
    updateAria();
    // The decay advances one step per drawn frame, so its speed depends on the frame rate.
    if (!engine.playing && hasSignal) decay();
  }

  /** After playback, the value decays to 0. */
  function decay(): void {
    correlation /= 2;
    // From 1 this takes seven halvings, to 0.0078. Clearing `hasSignal` ends the loop after one
    // more draw of the empty scale, and resetting the announcement time lets that draw report "No
    // signal" without delay.
    if (Math.abs(correlation) < 0.01) {
      correlation = 0;
      hasSignal = false;
      hold = null;
      lastAnnouncement = Number.NEGATIVE_INFINITY;
    }
    plot.redraw();
  }

  function updateAria(): void {
    const now = performance.now();
    // `draw` calls this for each frame, so most calls during playback end here, and screen readers
    // aren't flooded.
    if (now - lastAnnouncement < announcementIntervalMs) return;
    lastAnnouncement = now;
    plot.el.ariaValueNow = formatCorrelation(correlation);
    plot.el.ariaValueText = hasSignal ? describeCorrelation(correlation) : 'No signal';
  }

  app.on('transport', plot.redraw);
  return {
    el,
    show() {
      tap.start();
      plot.redraw();
    },
    hide: tap.stop,
    resetHold() {
      // The next block starts a new hold from its own smoothed value, whatever that is.
      hold = null;
      plot.redraw();
    },
  };
}

/**
 * Paints the parts of the meter for one frame. The methods take correlations from -1 to 1, and the
 * layout turns them into pixels, so just the lowest-level drawing has to know the direction. The
 * caller sets the order, as later parts cover earlier ones.
 */
class MeterBar {
  readonly #context: CanvasRenderingContext2D;
  readonly #layout: PhaseMeterLayout;

  constructor(context: CanvasRenderingContext2D, layout: PhaseMeterLayout) {
    this.#context = context;
    this.#layout = layout;
  }

  /** Draws the bar in faint colours, with its labels. */
  drawScale(hasSignal: boolean): void {
    const context = this.#context;
    const { vertical, thickness, labels, positionOf } = this.#layout;
    this.#fill(readCssVar('--meter-bg'), -1, 1);
    // The whole gradient stays faintly visible behind the value. The alpha has to go back to 1
    // below, or labels, value and marks would be faint too.
    context.globalAlpha = hasSignal ? 0.28 : 0.45;
    this.#fill(this.#gradient(), -1, 1);
    context.globalAlpha = 1;
    context.fillStyle = readCssVar('--text-dim');
    context.font = canvasLabelFont;
    context.textAlign = vertical ? 'left' : 'center';
    context.textBaseline = vertical ? 'middle' : 'top';
    for (const { value, text } of labels) {
      // Whole pixels keep the one-pixel ticks sharp.
      const at = Math.round(positionOf(value));
      if (vertical) {
        context.fillRect(thickness + 3, at, 3, 1);
        context.fillText(text, thickness + 10, at);
      } else {
        context.fillRect(at, thickness + 3, 1, 3);
        context.fillText(text, at, thickness + 7);
      }
    }
  }

  drawValue(correlation: number): void {
    // The bar grows from the centre: -0.4 fills from -0.4 to 0, and 0.4 from 0 to 0.4.
    this.#fill(this.#gradient(), Math.min(0, correlation), Math.max(0, correlation));
  }

  drawSegments(): void {
    // 39 gaps of one pixel, from -0.95 to 0.95, split the scale into 40 segments of 0.05.
    for (let i = -19; i <= 19; i++) {
      const at = Math.round(this.#layout.positionOf(i / 20));
      this.#fillPixels(readCssVar('--meter-bg'), at, at + 1);
    }
  }

  /** Draws a line across the bar. */
  drawMark(value: number, halfWidth: number, color: string): void {
    // The mark is cut off at the ends of the scale: at a correlation of 1 with half width 0.008 it
    // covers 0.992 to 1.
    this.#fill(readCssVar(color), Math.max(-1, value - halfWidth), Math.min(1, value + halfWidth));
  }

  #fill(color: string | CanvasGradient, from: number, to: number): void {
    // `positionOf` can be taken out of the layout because it is an arrow function that doesn't use
    // `this`.
    const { positionOf } = this.#layout;
    this.#fillPixels(
      color,
      Math.min(positionOf(from), positionOf(to)),
      Math.max(positionOf(from), positionOf(to)),
    );
  }

  #fillPixels(color: string | CanvasGradient, start: number, end: number): void {
    const { vertical, thickness } = this.#layout;
    this.#context.fillStyle = color;
    if (vertical) this.#context.fillRect(2, start, thickness, end - start);
    else this.#context.fillRect(start, 2, end - start, thickness);
  }

  /**
   * Spans the full scale and not the filled part, so a colour belongs to a fixed correlation: red
   * at -1, yellow at 0, green at +1. A short bar near 0 stays yellowish.
   */
  #gradient(): CanvasGradient {
    const { vertical, positionOf } = this.#layout;
    const gradient = vertical
      ? this.#context.createLinearGradient(0, positionOf(-1), 0, positionOf(1))
      : this.#context.createLinearGradient(positionOf(-1), 0, positionOf(1), 0);
    gradient.addColorStop(0, readCssVar('--meter-red'));
    gradient.addColorStop(0.5, readCssVar('--meter-yellow'));
    gradient.addColorStop(1, readCssVar('--meter-green'));
    return gradient;
  }
}
