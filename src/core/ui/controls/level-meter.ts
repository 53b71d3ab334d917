import { buildElement } from '../element';
import './level-meter.css';

export interface LevelMeterOptions {
  label?: string;
  /** A level in dB, the gain reduction of a compressor (0 or less), or whether a gate is open. Default: "level". */
  kind?: 'level' | 'gr' | 'gate';
  /** Default -24 for a reduction, else -60. */
  min?: number;
  max?: number;
  vertical?: boolean;
}

interface ValueMeter {
  readonly el: HTMLElement;
  set(value: number): void;
  clear(): void;
}

/** The peak hold time. */
const holdMs = 300;

/** A meter for a single value, with an instant attack and a release in steps that are slow enough to read. */
export function createLevelMeter({
  label = '',
  kind = 'level',
  min = kind === 'gr' ? -24 : -60,
  max = 0,
  vertical = false,
}: LevelMeterOptions = {}): ValueMeter {
  const idleValue = { level: min, gr: 0, gate: 1 }[kind];
  let shown = idleValue;
  let updated = Number.NEGATIVE_INFINITY;

  const text = kind !== 'gate' && buildElement('span.value', { translate: 'no' });
  const bar = buildElement('span.bar');
  const limits = kind === 'gate' ? [0, 1] : [min, max];
  const el = buildElement(
    'div',
    {
      role: 'meter',
      class: `level-meter ${kind} ${vertical ? 'vertical' : ''}`,
      'aria-label': label,
      'aria-valuemin': limits[0],
      'aria-valuemax': limits[1],
    },
    label && buildElement('span.name', { 'aria-hidden': 'true' }, label),
    bar,
    text,
  );

  const show = () => {
    const open = shown >= 0.5;
    const fill = kind === 'gate' ? Number(open) : kind === 'gr' ? shown / min : (shown - min) / (max - min);
    bar.style.setProperty('--fill', String(Math.min(1, Math.max(0, fill))));
    el.setAttribute('aria-valuenow', String(kind === 'gate' ? Number(open) : Math.round(shown * 10) / 10));
    if (text) text.textContent = valueText();
  };
  const valueText = () => {
    if (kind === 'gr') return shown < -0.05 ? shown.toFixed(1) : '0.0';
    return shown <= min ? '-inf' : shown.toFixed(1);
  };

  show();
  return {
    el,
    set(value) {
      if (!Number.isFinite(value)) return;
      const now = performance.now();
      const rises = kind === 'gr' ? value < shown : value > shown;
      if (!rises && now - updated < holdMs) return;
      const blended = 0.6 * shown + 0.4 * value;
      shown = rises || kind === 'gate' ? value : kind === 'gr' ? Math.min(0, blended) : blended;
      updated = now;
      show();
    },
    clear() {
      shown = idleValue;
      updated = Number.NEGATIVE_INFINITY;
      show();
    },
  };
}

/** A meter in a strip, and the index of its value in each measurement. */
export interface StripMeter extends LevelMeterOptions {
  readonly index: number;
}

export interface MeterStrip {
  readonly el: HTMLElement;
  /** Updates all meters from a measurement. */
  feed(values: ArrayLike<number>): void;
  clear(): void;
}

/** A row of meters that are updated together. */
export function createMeterStrip(
  meters: readonly StripMeter[],
  { vertical = false, className = '' } = {},
): MeterStrip {
  const built = meters.map(({ index, ...options }) => ({
    index,
    meter: createLevelMeter({ vertical, ...options }),
  }));
  return {
    el: buildElement(
      'div',
      { class: `meter-strip ${vertical ? 'vertical' : ''} ${className}` },
      built.map(({ meter }) => meter.el),
    ),
    feed(values) {
      for (const { index, meter } of built) if (index < values.length) meter.set(values[index]);
    },
    clear: () => built.forEach(({ meter }) => meter.clear()),
  };
}
