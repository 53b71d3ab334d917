/*
 * Builds the form for the loudness target and the limiter on top of the stored settings. Data goes
 * one way through each control: user input is written to the preferences with
 * `changeMatchLoudness`, and `show` puts given settings back into the controls. The caller has to
 * call `show`, because the list and the check box don't read the stored values themselves.
 */
import type { Prefs } from '../../core/prefs';
import { createHotNumber } from '../../core/ui/controls/hot-number';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import {
  changeMatchLoudness,
  type MatchLoudnessNumber,
  type MatchLoudnessSettings,
  matchLoudnessRanges,
  matchLoudnessStandards,
  readMatchLoudnessSettings,
} from './settings';

/** The controls of the target and the limiter. They change the stored settings. */
export function createTargetControls(prefs: Prefs) {
  // Used just for the starting values of the number fields. Later changes reach them through
  // `show`.
  const initial = readMatchLoudnessSettings(prefs.get('matchLoudness'));
  const change = (changes: Partial<MatchLoudnessSettings>) => changeMatchLoudness(prefs, changes);
  const standard = createSelect({
    label: 'Match to',
    options: matchLoudnessStandards.map(({ id, label }) => ({ value: id, label })),
    onChange(id) {
      const { target, peak } = matchLoudnessStandards.find((choice) => choice.id === id)!;
      // "custom" has no target, so choosing it changes the preset alone and keeps the current
      // numbers. Choosing "podcast" stores -16 and -1 along with the preset.
      change({ preset: id, ...(target !== undefined && { target, peak }) });
    },
  });
  const buildNumber = (
    name: MatchLoudnessNumber,
    label: string,
    unit: string,
    also: Partial<MatchLoudnessSettings> = {},
  ) => {
    const range = matchLoudnessRanges[name];
    // The step decides the decimals: a target with step 0.1 shows "-23.0", a release time with
    // step 10 shows "200".
    const format = (value: number) => value.toFixed(range.step < 1 ? 1 : 0);
    return createHotNumber({
      ...range,
      value: initial[name],
      label,
      parts: (value) => [format(value), unit],
      editText: format,
      // `also` is stored in the same change as the number. For target and peak it sets the preset
      // to "custom", since an edited number may no longer match the chosen standard.
      onChange: (value) => change({ [name]: value, ...also }),
    });
  };
  const numbers = {
    target: buildNumber('target', 'Target loudness', 'LUFS', { preset: 'custom' }),
    tolerance: buildNumber('tolerance', 'Tolerance', 'LU'),
    peak: buildNumber('peak', 'Maximum true peak level', 'dBTP', { preset: 'custom' }),
    lookMs: buildNumber('lookMs', 'Look-ahead time', 'ms'),
    releaseMs: buildNumber('releaseMs', 'Release time', 'ms'),
  };
  const limit = buildCheckBox('Use Limiting', false);
  limit.box.addEventListener('change', () => change({ limit: limit.box.checked }));
  const el = buildElement(
    'div.match-settings',
    buildSetting('Match To', standard),
    buildSetting(['Target', buildElement('span.wide-label', ' Loudness')], numbers.target),
    buildSetting('Tolerance', numbers.tolerance),
    buildSetting('Max True Peak', numbers.peak),
    limit.el,
    buildSetting('Look-ahead', numbers.lookMs),
    buildSetting('Release', numbers.releaseMs),
  );
  return {
    el,
    show({ preset, limit: limits, ...values }: MatchLoudnessSettings): void {
      standard.value = preset;
      // The keys of `numbers` are also keys of the settings, so one loop updates each field from
      // the value of the same name.
      for (const name of Object.keys(numbers) as MatchLoudnessNumber[]) numbers[name].setValue(values[name]);
      limit.box.checked = limits;
    },
  };
}

function buildSetting(label: string | (string | Element)[], control: HTMLElement): HTMLElement {
  return buildElement('div.match-setting', buildElement('span', label), control);
}
