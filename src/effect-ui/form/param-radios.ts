/*
 * Shows the options of a choice as a group of radio buttons, with icons or words as their labels.
 * A selection goes to `set` as a coerced option value, and `show` checks the button that matches
 * the stored value.
 */
import { blockControl } from '../../core/ui/controls/block-control';
import { buildElement } from '../../core/ui/element';
import type { ChoiceParam, EffectValues } from '../../effects/params';
import { coerceParam } from '../../effects/values';
import type { BoundControl, SetParam } from './param-number';
import './param-radios.css';

export interface ParamRadiosOptions {
  label?: string;
  /** Icons in place of labels, by option value. Screen readers still get the labels. */
  icons?: Readonly<Record<string, Element>>;
  className?: string;
}

/**
 * Shared by all groups on the page. Browsers treat radio buttons with the same name as one group,
 * so two controls with equal names would uncheck each other.
 */
let groupCount = 0;

/** All options of a choice side by side. */
export function createParamRadios(
  param: ChoiceParam,
  getValues: () => EffectValues,
  set: SetParam,
  { label = param.label, icons = {}, className = '' }: ParamRadiosOptions = {},
): BoundControl {
  const name = `fx-radio-${++groupCount}`;
  const radios = param.options.map(({ value }) =>
    buildElement('input', {
      type: 'radio',
      name,
      value,
      // The event fires only on the button that becomes checked, so one selection makes one call.
      onchange: () => set(param.id, coerceParam(param, value)),
    }),
  );
  const el = buildElement(
    'div',
    { class: `param-radios ${className}`, role: 'radiogroup', 'aria-label': label },
    param.options.map(({ value, label: words }, index) => {
      const icon = icons[value];
      return icon
        ? buildElement(
            'label.glyph',
            { title: words },
            radios[index],
            icon,
            buildElement('span.visually-hidden', words),
          )
        : buildElement('label.check', radios[index], words);
    }),
  );
  const reason = {};
  const control: BoundControl = {
    el,
    show(values) {
      // The value of an input is text, so the stored one is converted before comparing: 4 matches
      // `4`. Without a match, no button is checked.
      for (const radio of radios) radio.checked = radio.value === String(values[param.id]);
    },
    setDisabled: (disabled) => radios.forEach((radio) => blockControl(radio, reason, disabled)),
  };
  // The buttons are created unchecked, so the current value has to be shown once before returning.
  control.show(getValues());
  return control;
}
