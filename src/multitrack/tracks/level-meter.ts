import { dbToGain, gainToDb } from '../../core/decibels';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { meterZones } from './meter-zones';

const rangeDb = 60;
const peakHoldMs = 1500;
const peakReleaseAfterMs = 2000;
const releaseDbPerSecond = 24;
/** -80 dB. Lower levels count as silence. */
const minLevel = 0.0001;

interface Bar {
  level: number;
  peak: number;
  peakTime: number;
}

/** A stereo peak meter with instant attack, slow release and peak hold. */
export class LevelMeter {
  readonly #canvas = buildElement('canvas');
  readonly el = buildElement(
    'div.track-meter',
    { role: 'meter', 'aria-valuemin': -rangeDb, 'aria-valuemax': 0, 'aria-valuenow': -rangeDb },
    this.#canvas,
  );
  readonly #vertical: boolean;
  readonly #bars: readonly Bar[] = [0, 1].map(() => ({ level: 0, peak: 0, peakTime: 0 }));
  #lastDrawTime = 0;
  #size = { width: 0, height: 0 };

  constructor({ vertical = true, label = 'Level' } = {}) {
    this.#vertical = vertical;
    this.label = label;
    // Reading the size in each frame would force a layout for each meter.
    new ResizeObserver(([{ contentRect }]) => {
      // Hidden bars aren't updated, so their last levels are outdated.
      if (this.#size.width === 0 || this.#size.height === 0) {
        for (const bar of this.#bars) bar.level = bar.peak = 0;
      }
      this.#size = { width: contentRect.width, height: contentRect.height };
      this.draw();
    }).observe(this.el);
  }

  set label(label: string) {
    this.el.ariaLabel = label;
  }

  /** Sets the current linear peaks. A single one applies to both bars. */
  feed(levels: readonly number[] = []): void {
    const now = performance.now();
    this.#bars.forEach((bar, index) => {
      const level = levels[index] ?? levels[0] ?? 0;
      bar.level = Math.max(bar.level, level);
      if (level < bar.peak && now - bar.peakTime <= peakHoldMs) return;
      bar.peak = level;
      bar.peakTime = now;
    });
  }

  /** Draws the bars and applies the release. Returns false once they are empty or hidden. */
  draw(now = performance.now()): boolean {
    const { width, height } = this.#size;
    if (width === 0 || height === 0) return false;
    this.#paint(width, height);
    const elapsed = this.#lastDrawTime === 0 ? 16 : Math.min(100, now - this.#lastDrawTime);
    const releaseGain = dbToGain((-releaseDbPerSecond * elapsed) / 1000);
    for (const bar of this.#bars) {
      bar.level = clearBelowMin(bar.level * releaseGain);
      if (now - bar.peakTime > peakReleaseAfterMs) bar.peak = clearBelowMin(bar.peak * releaseGain);
    }
    const loudest = Math.max(...this.#bars.map(({ peak }) => peak));
    const value = String(loudest > 0 ? Math.max(-rangeDb, Math.round(gainToDb(loudest))) : -rangeDb);
    if (this.el.ariaValueNow !== value) this.el.ariaValueNow = value;
    const isMoving = this.#bars.some(({ level, peak }) => level > 0 || peak > 0);
    this.#lastDrawTime = isMoving ? now : 0;
    return isMoving;
  }

  #paint(width: number, height: number): void {
    const canvas = this.#canvas;
    const dpr = window.devicePixelRatio || 1;
    const [w, h] = [Math.round(width * dpr), Math.round(height * dpr)];
    if (canvas.width !== w) canvas.width = w;
    if (canvas.height !== h) canvas.height = h;
    const context = canvas.getContext('2d')!;
    context.setTransform(dpr, 0, 0, dpr, 0, 0);
    const length = this.#vertical ? height : width;
    const thickness = ((this.#vertical ? width : height) - 1) / 2;
    const caution = positionOf(meterZones.caution) * length;
    const warning = Math.max(caution, positionOf(meterZones.warning) * length);
    this.#bars.forEach(({ level, peak }, index) => {
      const barOffset = index * (thickness + 1);
      const fill = (color: string, from: number, to: number) => {
        if (to <= from) return;
        context.fillStyle = readCssVar(color);
        if (this.#vertical) context.fillRect(barOffset, length - to, thickness, to - from);
        else context.fillRect(from, barOffset, to - from, thickness);
      };
      const levelLength = positionOf(gainToDb(level)) * length;
      fill('--meter-bg', 0, length);
      fill('--meter-green', 0, Math.min(levelLength, caution));
      fill('--meter-yellow', caution, Math.min(levelLength, warning));
      fill('--meter-red', warning, levelLength);
      const peakPosition = positionOf(gainToDb(peak)) * length;
      const color =
        peakPosition >= warning
          ? '--meter-red'
          : peakPosition >= caution
            ? '--meter-yellow'
            : '--meter-green';
      if (peakPosition > 1) fill(color, peakPosition - 2, peakPosition);
    });
  }
}

/** Converts dB to a position from 0 to 1, for full scale. */
function positionOf(db: number): number {
  return Math.min(1, Math.max(0, (db + rangeDb) / rangeDb));
}

function clearBelowMin(level: number): number {
  return level < minLevel ? 0 : level;
}
