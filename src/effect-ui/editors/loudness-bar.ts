import { clamp } from '../../core/numbers';
import { buildElement } from '../../core/ui/element';

/** Creates a ruler with ticks every `step`. Every second one has a label. */
export function createLoudnessRuler(
  low: number,
  high: number,
  step: number,
  label: (tick: number) => string,
): HTMLElement {
  const first = Math.ceil(low / step) * step;
  const count = Math.floor((high - first + 1e-9) / step) + 1;
  return buildElement(
    'div.ruler',
    { 'aria-hidden': 'true' },
    Array.from({ length: count }, (_, i) => {
      const tick = first + i * step;
      const major = i % 2 === 0;
      const style = { '--place': String((tick - low) / (high - low)) };
      return buildElement('i', { class: major ? 'major' : '', style }, major && label(tick));
    }),
  );
}

/** The state of a bar. `fill` and `target` are positions from 0 to 1. */
export interface LoudnessBarReading {
  readonly fill: number;
  readonly over: boolean;
  readonly value: string;
  readonly unit: string;
  readonly target?: number;
}

export interface LoudnessBar {
  readonly el: HTMLElement;
  show(reading: LoudnessBarReading): void;
  setRuler(ruler: HTMLElement): void;
}

/** Creates a bar meter with a ruler and a numeric value. */
export function createLoudnessBar(label: string, { target = true } = {}): LoudnessBar {
  const fill = buildElement('div.fill');
  const marker = target && buildElement('div.target', { title: 'Target' });
  const track = buildElement(
    'div.track',
    { role: 'meter', 'aria-label': `${label} loudness`, 'aria-valuemin': 0, 'aria-valuemax': 100 },
    fill,
    marker,
  );
  const scale = buildElement('div.scale', track);
  const value = buildElement('span.value');
  const unit = buildElement('span.unit');
  return {
    el: buildElement('div.loudness-bar', buildElement('span.name', label), scale, value, unit),
    show(reading) {
      const position = clamp(reading.fill, 0, 1);
      fill.style.setProperty('--fill', String(position));
      fill.dataset.state = reading.over ? 'over' : '';
      if (marker) marker.style.setProperty('--place', String(reading.target ?? 0));
      value.textContent = reading.value;
      unit.textContent = reading.unit;
      track.ariaValueNow = String(Math.round(position * 100));
      track.ariaValueText = `${reading.value} ${reading.unit}`;
    },
    setRuler(ruler) {
      scale.replaceChildren(track, ruler);
    },
  };
}
