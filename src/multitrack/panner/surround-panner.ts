import { formatDb } from '../../core/decibels';
import { beforeEachPress } from '../../core/ui/before-each-press';
import { createHotNumber } from '../../core/ui/controls/hot-number';
import { onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { buildSvg, setSvgAttributes, toSvgPoint } from '../../core/ui/svg';
import type { SurroundSettings } from '../../engine/mix/graph';
import {
  normalizeSurround,
  surroundChannelNames,
  surroundDefaults,
  surroundSpeakerRing,
} from '../../engine/mix/surround';
import type { SessionDocument } from '../../session/document';
import type { Track } from '../../session/records';
import {
  pannerStageCenter,
  pannerStagePoint,
  pannerStagePosition,
  pannerStageRadius,
  speakerLevels,
} from './stages';

export interface PannerTarget {
  readonly document: SessionDocument;
  readonly track: Track;
}

const settingFields: readonly (readonly [
  name: keyof SurroundSettings,
  label: string,
  min: number,
  max: number,
])[] = [
  ['angle', 'Angle', -180, 180],
  ['spread', 'Stereo Spread', 0, 180],
  ['radius', 'Radius', 0, 100],
  ['center', 'Center', 0, 100],
  ['lfe', 'LFE', 0, 100],
];

type Edit = (change: Partial<SurroundSettings>, phase?: 'input' | 'change') => void;

/** A surround panner, which positions a track among the speakers of a 5.1 mix. */
export function createSurroundPanner(target: () => PannerTarget | null) {
  const stage = buildStage();
  const fields = buildSettingFields(edit);
  const levels = buildElement('div.speaker-levels', { role: 'group', ariaLabel: 'Speaker levels' });
  const pad = buildElement(
    'div.pad',
    {
      role: 'application',
      tabIndex: 0,
      ariaLabel: 'Surround position: arrow keys turn and move the source',
    },
    stage.el,
  );
  const el = buildElement(
    'div.surround-panner',
    pad,
    fields.el,
    buildElement('button', { type: 'button', onclick: () => edit(surroundDefaults) }, 'Reset'),
    levels,
  );
  let settings: SurroundSettings = { ...surroundDefaults };
  let isStereo = true;
  let isDragging = false;

  function draw(): void {
    stage.show(settings, isStereo);
    fields.show(settings);
    el.classList.toggle('mono', !isStereo);
    levels.replaceChildren(
      ...speakerLevels(settings, isStereo ? 2 : 1).map(({ name, db }) =>
        buildElement('span', name, buildElement('output', { 'aria-live': 'off' }, formatDb(db))),
      ),
    );
  }

  function edit(change: Partial<SurroundSettings>, phase: 'input' | 'change' = 'change'): void {
    settings = normalizeSurround({ ...settings, ...change });
    draw();
    const current = target();
    if (!current) return;
    const { document, track } = current;
    const coalesce = `surround:${track.id}`;
    document.changeTrack('Surround Pan', track.id, { surround: settings }, { coalesce });
    if (phase === 'change') document.endGesture();
  }

  onDrag(pad, (press) => {
    if (!target()) return undefined;
    isDragging = true;
    const before = settings;
    const moveTo = (event: PointerEvent) => {
      const point = toSvgPoint(stage.el, event);
      edit(pannerStagePosition(point.x, point.y), 'input');
    };
    const finish = () => {
      isDragging = false;
      target()?.document.endGesture();
    };
    const revert = () => {
      isDragging = false;
      edit(before);
    };
    moveTo(press);
    return { move: moveTo, end: finish, cancel: finish, revert };
  });
  pad.addEventListener('dblclick', () => edit({ angle: 0, radius: 100 }));
  beforeEachPress(pad, () => target()?.document.endGesture());
  pad.addEventListener('keydown', (event) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const change = changeByKey(settings, event);
    if (!change) return;
    event.preventDefault();
    event.stopPropagation();
    edit(change, 'input');
  });

  return {
    el,
    /** Shows the position of the track, except during a drag. */
    render({ channels, surround }: Track): void {
      if (isDragging) return;
      isStereo = channels !== 1;
      settings = normalizeSurround(surround ?? surroundDefaults);
      draw();
    },
  };
}

/** Builds the drawing with the speakers, the listener and the position of the track. */
function buildStage() {
  const [x, y] = pannerStageCenter;
  const ray = buildSvg('line', { class: 'ray', x1: x, y1: y });
  const puck = buildSvg('circle', { class: 'puck', r: 7.5 });
  const inputs = [buildSvg('circle', { class: 'input', r: 4 }), buildSvg('circle', { class: 'input', r: 4 })];
  const el = buildSvg(
    'svg',
    { viewBox: '0 0 200 200', 'aria-hidden': true },
    [0.33, 0.66].map((part) =>
      buildSvg('circle', { class: 'guide', cx: x, cy: y, r: pannerStageRadius * part }),
    ),
    Array.from({ length: 12 }, (_, index) => {
      const [x2, y2] = pannerStagePoint(index * 30, 100);
      return buildSvg('line', { class: 'guide', x1: x, y1: y, x2, y2 });
    }),
    buildSvg('circle', { class: 'track', cx: x, cy: y, r: pannerStageRadius }),
    surroundSpeakerRing.map(([channel, azimuth]) => {
      const [left, top] = pannerStagePoint(azimuth, 100, 89);
      return buildSvg(
        'g',
        { class: 'speaker', transform: `translate(${left} ${top})` },
        buildSvg('rect', { x: -9, y: -7, width: 18, height: 14, rx: 3 }),
        buildSvg('text', { y: 3.5 }, surroundChannelNames[channel]),
      );
    }),
    ray,
    buildSvg('circle', { class: 'listener', cx: x, cy: y, r: 4 }),
    inputs,
    puck,
  );
  return {
    el,
    show({ angle, radius, spread }: SurroundSettings, stereo: boolean): void {
      const [cx, cy] = pannerStagePoint(angle, radius);
      setSvgAttributes(puck, { cx, cy });
      setSvgAttributes(ray, { x2: cx, y2: cy });
      inputs.forEach((dot, index) => {
        const [dotX, dotY] = pannerStagePoint(angle + (index - 0.5) * spread, radius);
        setSvgAttributes(dot, { cx: dotX, cy: dotY });
        dot.style.display = stereo ? '' : 'none';
      });
    },
  };
}

function buildSettingFields(edit: Edit) {
  const numbers = settingFields.map(([name, label, min, max]) => {
    const unit = name === 'angle' || name === 'spread' ? '°' : ' %';
    const number = createHotNumber({
      min,
      max,
      step: 1,
      value: surroundDefaults[name],
      defaultValue: surroundDefaults[name],
      label,
      format: (value) => `${value}${unit}`,
      onInput: (value) => edit({ [name]: value }, 'input'),
      onChange: (value) => edit({ [name]: value }),
    });
    return { name, label, number };
  });
  return {
    el: buildElement(
      'div.fields',
      numbers.map(({ name, label, number }) => buildElement('label', { class: name }, label, number)),
    ),
    show(settings: SurroundSettings): void {
      for (const { name, number } of numbers)
        if (number.getValue() !== settings[name]) number.setValue(settings[name]);
    },
  };
}

function changeByKey(
  { angle, radius }: SurroundSettings,
  { key, shiftKey }: KeyboardEvent,
): Partial<SurroundSettings> | undefined {
  const step = shiftKey ? 15 : 5;
  const turn = (by: number) => ({ angle: ((angle + by + 540) % 360) - 180 });
  const changes: Record<string, Partial<SurroundSettings>> = {
    ArrowLeft: turn(-step),
    ArrowRight: turn(step),
    ArrowUp: { radius: radius + step },
    ArrowDown: { radius: radius - step },
  };
  return changes[key];
}
