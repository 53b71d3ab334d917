import { readCssVar } from '../core/ui/colors';
import { CrispCanvas, canvasLabelFont } from '../core/ui/crisp-canvas';
import { gainPosition, type MeterLayout, type MeterStyle } from './meter-layout';
import type { ChannelLevel } from './peak-meter';

const markWidth = 2;
const startX = 4;
const startBelow = 18;

/** Draws a stereo meter on two canvases: the scale after changes of the layout, and the bars on every frame. */
export class MeterPicture {
  readonly scale = new CrispCanvas();
  readonly bars = new CrispCanvas();
  #layout!: MeterLayout;
  #gradient!: CanvasGradient;

  layOut(width: number, height: number, layout: MeterLayout): void {
    this.#layout = layout;
    this.scale.resize(width, height);
    this.bars.resize(width, height);
    this.#gradient = this.#createGradient();
    this.#drawScale();
  }

  draw(channels: readonly ChannelLevel[], { led, gradient, valleys }: MeterStyle): void {
    const layout = this.#layout;
    this.bars.clear();
    for (let c = 0; c < channels.length; c++) {
      const { level, hold, valley } = channels[c];
      const end = gainPosition(layout, level);
      this.#fill(readCssVar('--meter-bg'), c, 0, layout.length);
      if (led) this.#drawSegments(c, end, gradient);
      else if (gradient) this.#fill(this.#gradient, c, 0, end);
      else this.#drawZones(c, end);
      this.#drawMark(c, gainPosition(layout, hold));
      if (valleys && valley < 1) this.#drawMark(c, gainPosition(layout, valley), readCssVar('--text-dim'));
    }
  }

  #drawZones(channel: number, end: number): void {
    const { cautionAt, warningAt } = this.#layout;
    this.#fill(readCssVar('--meter-green'), channel, 0, Math.min(end, cautionAt));
    if (end > cautionAt) {
      this.#fill(readCssVar('--meter-yellow'), channel, cautionAt, Math.min(end, warningAt));
    }
    if (end > warningAt) this.#fill(readCssVar('--meter-red'), channel, warningAt, end);
  }

  #drawSegments(channel: number, end: number, gradient: boolean): void {
    const size = Math.round(Math.min(6, Math.max(3, this.#layout.length / 60)));
    for (let at = 0; at < end; at += size + 1) {
      const color = gradient ? this.#gradient : this.#zoneColor(at);
      this.#fill(color, channel, at, Math.min(end, at + size));
    }
  }

  #drawMark(channel: number, at: number, color = this.#zoneColor(at)): void {
    if (at > 1) this.#fill(color, channel, at - markWidth, at);
  }

  #zoneColor(at: number): string {
    const { cautionAt, warningAt } = this.#layout;
    if (at >= warningAt) return readCssVar('--meter-red');
    return readCssVar(at >= cautionAt ? '--meter-yellow' : '--meter-green');
  }

  /** Fills a part of a channel's bar. Positions count from the quiet end. */
  #fill(color: string | CanvasGradient, channel: number, from: number, to: number): void {
    const { horizontal, thickness } = this.#layout;
    const offset = channel * (thickness + 2);
    if (horizontal) {
      this.bars.fill(color, startX + from, 6 + offset, startX + to, 6 + offset + thickness);
    } else {
      const bottom = this.bars.height - startBelow;
      this.bars.fill(color, startX + offset, bottom - to, startX + offset + thickness, bottom - from);
    }
  }

  #createGradient(): CanvasGradient {
    const { horizontal, length, cautionAt, warningAt } = this.#layout;
    const bottom = this.bars.height - startBelow;
    const gradient = horizontal
      ? this.bars.context.createLinearGradient(startX, 0, startX + length, 0)
      : this.bars.context.createLinearGradient(0, bottom, 0, bottom - length);
    const share = (at: number) => (length > 0 ? at / length : 0);
    gradient.addColorStop(0, readCssVar('--meter-green'));
    gradient.addColorStop(share(cautionAt), readCssVar('--meter-yellow'));
    gradient.addColorStop(share(warningAt), readCssVar('--meter-red'));
    gradient.addColorStop(1, readCssVar('--meter-red'));
    return gradient;
  }

  #drawScale(): void {
    const { scale } = this;
    const { horizontal, thickness, ticks } = this.#layout;
    const color = readCssVar('--text-dim');
    const barsEnd = 2 * (thickness + 2);
    const baseline = Math.min(scale.height - 4, 6 + barsEnd + 13);
    scale.clear();
    scale.context.font = canvasLabelFont;
    scale.context.textBaseline = horizontal ? 'alphabetic' : 'middle';
    for (const { db, at, labelled } of ticks) {
      const x = horizontal ? startX + at : startX + barsEnd;
      const y = horizontal ? baseline - 13 : scale.height - startBelow - at;
      scale.fill(color, x, y, x + (horizontal ? 1 : 3), y + (horizontal ? 3 : 1));
      if (!labelled) continue;
      scale.context.fillStyle = color;
      if (!horizontal) scale.context.fillText(String(db), x + 9, y);
      else if (x > 24) scale.context.fillText(String(db), x - (db === 0 ? 3 : 7), baseline);
      else scale.context.fillText('dB', startX, baseline);
    }
  }
}
