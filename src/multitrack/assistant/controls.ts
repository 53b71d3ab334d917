import { beforeEachPress } from '../../core/ui/before-each-press';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { isTypingKey } from '../../core/ui/text-keys';
import type { AssistantItemInfo } from '../../session/assistant/choices';
import { getSettingPath, type SettingPath } from '../../session/assistant/setting-path';
import type { AudioType, SoundAssistantSettings } from '../../session/assistant/settings';
import type { AssistantEdits } from './edits';
import type { ClipsTarget, FileTarget } from './target';

/** What an editor shows: clips of one type, or a file that has one. */
export type EditedTarget = (ClipsTarget | FileTarget) & {
  readonly type: AudioType;
  readonly settings: SoundAssistantSettings;
};

/** What the controls of one editor have in common. */
export interface EditorContext {
  readonly edits: AssistantEdits;
  /** Has a control show what is set now, and from then on whatever is set. */
  follow(show: (target: EditedTarget) => void): void;
}

type Choice = { readonly value: string | number; readonly label: string };

/** A tick box for a setting that is on or off. */
export function createSettingCheck(
  { edits, follow }: EditorContext,
  path: SettingPath,
  label: string,
): HTMLElement {
  const { el, box } = buildCheckBox(label, false);
  box.addEventListener('change', () => edits.set(path, box.checked));
  follow(({ settings }) => {
    box.checked = getSettingPath(settings, path) === true;
  });
  return el;
}

/** A choice list. `unlisted` names a value that is set but none of the options. */
export function createSettingSelect(
  { edits, follow }: EditorContext,
  path: SettingPath,
  label: string,
  options: readonly Choice[],
  unlisted?: (value: unknown) => string,
): HTMLSelectElement {
  const select = buildElement('select', {
    'aria-label': label,
    onchange() {
      const chosen = options.find(({ value }) => String(value) === select.value);
      if (chosen) edits.set(path, chosen.value);
    },
  });
  const build = ({ value, label: text }: Choice) => buildElement('option', { value }, text);
  select.append(...options.map(build));
  follow(({ settings }) => {
    const value = getSettingPath(settings, path) as Choice['value'];
    const isListed = options.some((option) => option.value === value);
    while (select.length > options.length) select.options[0].remove();
    if (!isListed && unlisted) select.prepend(build({ value, label: unlisted(value) }));
    select.value = String(value);
  });
  return select;
}

export interface SettingSlider extends Pick<AssistantItemInfo, 'min' | 'max' | 'step'> {
  readonly label: string;
  format(value: number): string;
}

/** A slider with its value as a text. A drag is one step to undo, and so is a key that is held. */
export function createSettingSlider(
  { edits, follow }: EditorContext,
  path: SettingPath,
  { label, min, max, step, format }: SettingSlider,
): [slider: HTMLInputElement, text: HTMLElement] {
  const slider = buildElement('input', {
    type: 'range',
    min,
    max,
    step,
    'aria-label': label,
    onkeydown(event: KeyboardEvent) {
      // Undo and Save act here, too; plain keys move the slider or do nothing.
      if (isTypingKey(event)) event.stopPropagation();
    },
    oninput: () => edits.set(path, slider.valueAsNumber, { moving: true }),
  });
  beforeEachPress(slider, () => edits.endGesture());
  const text = buildElement('span.setting-value', { 'aria-hidden': 'true' });
  follow(({ settings }) => {
    const value = Number(getSettingPath(settings, path)) || 0;
    slider.valueAsNumber = value;
    slider.ariaValueText = text.textContent = format(value);
  });
  return [slider, text];
}

/** A name, and a control beside it that has the rest of the line or leaves some for a value. */
export function buildSettingRow(name: Node | string, ...controls: HTMLElement[]): HTMLElement {
  return buildElement(
    'div.setting-row',
    typeof name === 'string' ? buildElement('span', name) : name,
    controls,
  );
}
