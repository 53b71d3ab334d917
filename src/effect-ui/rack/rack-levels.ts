import { formatDb } from '../../core/decibels';
import { createHotNumber } from '../../core/ui/controls/hot-number';
import { createKnob } from '../../core/ui/controls/knob';
import { buildElement } from '../../core/ui/element';
import type { RackLevels } from '../../effects/rack/rack';

interface LevelControl {
  readonly el: HTMLElement;
  show(value: number): void;
}

interface LevelOptions {
  readonly label: string;
  /** The accessible name. Default: `label`. */
  readonly name?: string;
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly defaultValue: number;
  readonly bipolar?: boolean;
  formatKnob(value: number): string;
  formatNumber(value: number): string;
  onInput(value: number): void;
}

/** The controls for the gains and the mix of a rack. */
export function createRackLevels(onChange: (levels: Partial<RackLevels>) => void) {
  const gain = (label: string, level: 'input' | 'output') =>
    createLevel({
      label,
      min: -60,
      max: 30,
      step: 0.1,
      defaultValue: 0,
      bipolar: true,
      formatKnob: (value) => `${value.toFixed(1)} dB`,
      formatNumber: (value) => formatDb(value),
      onInput: (value) => onChange({ [level]: value }),
    });
  const input = gain('Input', 'input');
  const output = gain('Output', 'output');
  const mix = createLevel({
    label: 'Mix',
    name: 'Mix (dry to wet)',
    min: 0,
    max: 100,
    step: 1,
    defaultValue: 100,
    formatKnob: (value) => `${value}% wet`,
    formatNumber: (value) => `${value}%`,
    onInput: (value) => onChange({ mix: value / 100 }),
  });
  return {
    el: buildElement('div.rack-levels', input.el, output.el, mix.el),
    show(levels: RackLevels) {
      input.show(levels.input);
      output.show(levels.output);
      mix.show(Math.round(levels.mix * 100));
    },
  };
}

/** A knob and a number for the same value. */
function createLevel({
  label,
  name = label,
  formatKnob,
  formatNumber,
  onInput,
  ...range
}: LevelOptions): LevelControl {
  const set = (value: number) => {
    show(value);
    onInput(value);
  };
  const controls = { ...range, value: range.defaultValue, label: name, onInput: set, onChange: set };
  const knob = createKnob({ ...controls, format: formatKnob, size: 26 });
  const number = createHotNumber({ ...controls, format: formatNumber, pixelsPerStep: 1 });
  function show(value: number): void {
    knob.setValue(value);
    number.setValue(value);
  }
  return {
    el: buildElement(
      'div.level',
      knob,
      buildElement('div', buildElement('span', { 'aria-hidden': 'true' }, label), number),
    ),
    show,
  };
}
