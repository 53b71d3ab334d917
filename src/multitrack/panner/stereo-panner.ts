import type { App } from '../../core/app';
import { formatDb, gainToDb } from '../../core/decibels';
import { onValueKeys } from '../../core/ui/controls/value-keys';
import { onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { buildSvg, setSvgAttributes, toSvgPoint } from '../../core/ui/svg';
import { panExponent, panGain } from '../../engine/mix/pan';
import { formatPan } from '../level-text';
import { createPanField } from '../tracks/level-controls';
import { stereoStageCenter, stereoStagePan, stereoStagePoint, stereoStageRadius } from './stages';

/** Closer to the centre, the pointer snaps to it. */
const centerSnapRange = 3;

/** A panner with an arc between the left and the right speaker. */
export function createStereoPanner(app: App, onPan: (pan: number, phase: 'input' | 'change') => void) {
  const stage = buildStage();
  const pad = buildElement(
    'div.pad',
    { role: 'slider', tabIndex: 0, ariaLabel: 'Pan', 'aria-valuemin': -100, 'aria-valuemax': 100 },
    stage.el,
  );
  const field = createPanField({ label: 'Pan', set });
  // Not announced by screen readers, since they follow the automation.
  const [left, right] = [1, 2].map(() => buildElement('output', { 'aria-live': 'off', translate: 'no' }));
  const el = buildElement(
    'div.stereo-panner',
    pad,
    buildElement(
      'div.readings',
      buildElement('label', 'Left', left),
      field,
      buildElement('button', { type: 'button', onclick: () => set(0) }, 'Center'),
      buildElement('label', 'Right', right),
    ),
  );
  let pan = 0;
  let isDragging = false;

  function draw(value: number): void {
    pan = value;
    stage.show(value);
    pad.ariaValueNow = String(value);
    pad.ariaValueText = formatPan(value);
    field.setValue(value);
    const exponent = panExponent({ mode: app.prefs.get('panLaw'), centerDb: app.prefs.get('panLawDb') });
    left.textContent = formatDb(gainToDb(panGain(value / 100, exponent)));
    right.textContent = formatDb(gainToDb(panGain(-value / 100, exponent)));
  }

  function set(value: number, phase: 'input' | 'change' = 'change'): void {
    const next = Math.min(100, Math.max(-100, Math.round(value)));
    draw(next);
    onPan(next, phase);
  }

  onDrag(pad, (press) => {
    isDragging = true;
    const before = pan;
    const moveTo = (event: PointerEvent) => {
      const point = toSvgPoint(stage.el, event);
      const value = stereoStagePan(point.x, point.y);
      set(!event.shiftKey && Math.abs(value) <= centerSnapRange ? 0 : value, 'input');
    };
    const finish = (value = pan) => {
      isDragging = false;
      set(value);
    };
    moveTo(press);
    return { move: moveTo, end: () => finish(), cancel: () => finish(), revert: () => finish(before) };
  });
  pad.addEventListener('dblclick', () => set(0));
  onValueKeys(pad, {
    next: (event) => panAfterKey(pan, event),
    getValue: () => pan,
    input: (value) => set(value, 'input'),
    commit: (value) => set(value),
  });

  return {
    el,
    /** Shows the pan of the track, except during a drag. */
    show(value: number): void {
      if (!isDragging) draw(Math.round(value));
    },
  };
}

/** Builds the drawing with the listener, the arc and the position of the track. */
function buildStage() {
  const [x, y] = stereoStageCenter;
  const fill = buildSvg('path', { class: 'fill' });
  const ray = buildSvg('line', { class: 'ray', x1: x, y1: y });
  const puck = buildSvg('circle', { class: 'puck', r: 7.5 });
  const el = buildSvg(
    'svg',
    { viewBox: '0 0 200 116', 'aria-hidden': true },
    buildSvg('line', { class: 'guide', x1: 10, x2: 190, y1: y, y2: y }),
    [0.35, 0.7].map((part) => buildSvg('path', { class: 'guide', d: arc(-100, 100, part) })),
    Array.from({ length: 9 }, (_, index) => {
      const pan = (index - 4) * 25;
      const [x2, y2] = stereoStagePoint(pan);
      return buildSvg('line', { class: pan % 100 === 0 ? 'guide main' : 'guide', x1: x, y1: y, x2, y2 });
    }),
    buildSvg('path', { class: 'track', d: arc(-100, 100) }),
    fill,
    ray,
    buildSvg('text', { x: 8, y: 96 }, 'L'),
    buildSvg('text', { x: 100, y: 9 }, 'C'),
    buildSvg('text', { x: 192, y: 96 }, 'R'),
    buildSvg('circle', { class: 'listener', cx: x, cy: y, r: 4 }),
    puck,
  );
  return {
    el,
    show(pan: number): void {
      const [cx, cy] = stereoStagePoint(pan);
      setSvgAttributes(puck, { cx, cy });
      setSvgAttributes(ray, { x2: cx, y2: cy });
      setSvgAttributes(fill, { d: pan === 0 ? '' : arc(Math.min(0, pan), Math.max(0, pan)) });
    },
  };
}

function panAfterKey(pan: number, { key, shiftKey }: KeyboardEvent): number | null {
  const step = shiftKey ? 10 : 1;
  if (key === 'ArrowLeft' || key === 'ArrowDown') return pan - step;
  if (key === 'ArrowRight' || key === 'ArrowUp') return pan + step;
  if (key === 'PageDown') return pan - 10;
  if (key === 'PageUp') return pan + 10;
  if (key === 'Home') return -100;
  if (key === 'End') return 100;
  return ['Delete', 'Backspace', '0', 'c', 'C'].includes(key) ? 0 : null;
}

/** Returns the SVG path of an arc from a pan to another one further to the right. */
function arc(from: number, to: number, part = 1): string {
  const radius = stereoStageRadius * part;
  const [start, end] = [stereoStagePoint(from, radius), stereoStagePoint(to, radius)];
  return `M ${start.join(' ')} A ${radius} ${radius} 0 0 1 ${end.join(' ')}`;
}
