import { dbToGain, gainToDb } from '../../core/decibels';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { meterZones } from './meter-zones';

const rangeDb = 60;
const holdMs = 1500;
const holdFallsAfterMs = 2000;
const fallDbPerSecond = 24;
/** -80 dB: from there on a bar is empty. */
const quietest = 0.0001;

interface Bar {
  level: number;
  hold: number;
  heldAt: number;
}

/** Two bars that rise at once and fall evenly, with the highest peaks held for a while. */
export class LevelMeter {
  readonly #canvas = buildElement('canvas');
  readonly el = buildElement(
    'div.track-meter',
    { role: 'meter', 'aria-valuemin': -rangeDb, 'aria-valuemax': 0, 'aria-valuenow': -rangeDb },
    this.#canvas,
  );
  readonly #vertical: boolean;
  readonly #bars: readonly Bar[] = [0, 1].map(() => ({ level: 0, hold: 0, heldAt: 0 }));
  #last = 0;
  #size = { width: 0, height: 0 };

  constructor({ vertical = true, label = 'Level' } = {}) {
    this.#vertical = vertical;
    this.label = label;
    // Asked for at every frame, the size would hold up the page for each meter.
    new ResizeObserver(([{ contentRect }]) => {
      // Out of sight the bars don't fall, so what they showed there is no longer true.
      if (this.#size.width === 0 || this.#size.height === 0) {
        for (const bar of this.#bars) bar.level = bar.hold = 0;
      }
      this.#size = { width: contentRect.width, height: contentRect.height };
      this.draw();
    }).observe(this.el);
  }

  set label(label: string) {
    this.el.ariaLabel = label;
  }

  /** Takes in linear peaks. A single one counts for both bars. */
  feed(levels: readonly number[] = []): void {
    const now = performance.now();
    this.#bars.forEach((bar, index) => {
      const level = levels[index] ?? levels[0] ?? 0;
      bar.level = Math.max(bar.level, level);
      if (level < bar.hold && now - bar.heldAt <= holdMs) return;
      bar.hold = level;
      bar.heldAt = now;
    });
  }

  /** Draws the bars and lets them fall. False once they are at rest, or out of sight. */
  draw(now = performance.now()): boolean {
    const { width, height } = this.#size;
    if (width === 0 || height === 0) return false;
    this.#paint(width, height);
    const elapsed = this.#last === 0 ? 16 : Math.min(100, now - this.#last);
    const fall = dbToGain((-fallDbPerSecond * elapsed) / 1000);
    for (const bar of this.#bars) {
      bar.level = fallen(bar.level * fall);
      if (now - bar.heldAt > holdFallsAfterMs) bar.hold = fallen(bar.hold * fall);
    }
    const loudest = Math.max(...this.#bars.map(({ hold }) => hold));
    const value = String(loudest > 0 ? Math.max(-rangeDb, Math.round(gainToDb(loudest))) : -rangeDb);
    if (this.el.ariaValueNow !== value) this.el.ariaValueNow = value;
    const moves = this.#bars.some(({ level, hold }) => level > 0 || hold > 0);
    this.#last = moves ? now : 0;
    return moves;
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
    const caution = placeOf(meterZones.caution) * length;
    const warning = Math.max(caution, placeOf(meterZones.warning) * length);
    this.#bars.forEach(({ level, hold }, index) => {
      const across = index * (thickness + 1);
      const fill = (color: string, from: number, to: number) => {
        if (to <= from) return;
        context.fillStyle = readCssVar(color);
        if (this.#vertical) context.fillRect(across, length - to, thickness, to - from);
        else context.fillRect(from, across, to - from, thickness);
      };
      const reached = placeOf(gainToDb(level)) * length;
      fill('--meter-bg', 0, length);
      fill('--meter-green', 0, Math.min(reached, caution));
      fill('--meter-yellow', caution, Math.min(reached, warning));
      fill('--meter-red', warning, reached);
      const held = placeOf(gainToDb(hold)) * length;
      const color = held >= warning ? '--meter-red' : held >= caution ? '--meter-yellow' : '--meter-green';
      if (held > 1) fill(color, held - 2, held);
    });
  }
}

/** From 0 at the quiet end to 1 at full scale. */
function placeOf(db: number): number {
  return Math.min(1, Math.max(0, (db + rangeDb) / rangeDb));
}

function fallen(level: number): number {
  return level < quietest ? 0 : level;
}
