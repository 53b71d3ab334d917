import { beforeEachPress } from '../../core/ui/before-each-press';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { isTypingKey } from '../../core/ui/text-keys';
import type { AssistantItemInfo } from '../../session/assistant/choices';
import { getSettingPath, type SettingPath } from '../../session/assistant/setting-path';
import type { AudioType, SoundAssistantSettings } from '../../session/assistant/settings';
import type { AssistantEdits } from './edits';
import type { ClipsTarget, FileTarget } from './target';

/** Clips of one type, or a file that has a type. */
export type EditableTarget = (ClipsTarget | FileTarget) & {
  readonly type: AudioType;
  readonly settings: SoundAssistantSettings;
};

/** The context that all controls of an editor share. */
export interface EditorContext {
  readonly edits: AssistantEdits;
  /** Calls `show` with the current settings and after each change of them. */
  subscribe(show: (target: EditableTarget) => void): void;
}

type Choice = { readonly value: string | number; readonly label: string };

/** A checkbox for a setting. */
export function createSettingCheck(
  { edits, subscribe }: EditorContext,
  path: SettingPath,
  label: string,
): HTMLElement {
  const { el, box } = buildCheckBox(label, false);
  box.addEventListener('change', () => edits.set(path, box.checked));
  subscribe(({ settings }) => {
    box.checked = getSettingPath(settings, path) === true;
  });
  return el;
}

/** A select for a setting. `unlisted` returns the label of a value that is not among the options. */
export function createSettingSelect(
  { edits, subscribe }: EditorContext,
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
  subscribe(({ settings }) => {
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

/** A slider with its value as text. A drag, or a key that is held, is one undo step. */
export function createSettingSlider(
  { edits, subscribe }: EditorContext,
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
      // Shortcuts such as Undo and Save still work. All other keys belong to the slider.
      if (isTypingKey(event)) event.stopPropagation();
    },
    oninput: () => edits.set(path, slider.valueAsNumber, { moving: true }),
  });
  beforeEachPress(slider, () => edits.endGesture());
  const text = buildElement('span.setting-value', { 'aria-hidden': 'true' });
  subscribe(({ settings }) => {
    const value = Number(getSettingPath(settings, path)) || 0;
    slider.valueAsNumber = value;
    slider.ariaValueText = text.textContent = format(value);
  });
  return [slider, text];
}

/** A row with a label, a control and optionally its value. */
export function buildSettingRow(name: Node | string, ...controls: HTMLElement[]): HTMLElement {
  return buildElement(
    'div.setting-row',
    typeof name === 'string' ? buildElement('span', name) : name,
    controls,
  );
}
