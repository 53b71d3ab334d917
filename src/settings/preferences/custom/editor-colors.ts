import type { App } from '../../../core/app';
import {
  type EditorColors,
  editorColorFields,
  editorColorPresets,
  normalizeHexColor,
} from '../../../core/prefs/theme-colors';
import { isRecord } from '../../../core/setting-validators';
import { buildButton } from '../../../core/ui/button';
import { formatHexColor, parseCssColor, readCssVar } from '../../../core/ui/colors';
import { promptText } from '../../../core/ui/dialog';
import { buildElement } from '../../../core/ui/element';
import { buildIconButton } from '../../../core/ui/icon-button';
import { announce } from '../../../core/ui/toast';
import type { CustomControl } from '../rows';

type ColorField = keyof EditorColors;

interface ColorPreset {
  readonly name: string;
  readonly colors: EditorColors | null;
  readonly own: boolean;
}

const customName = 'Custom';

/** Validates the stored colours of the editor. Null: none are set. */
export function normalizeEditorColors(stored: unknown): EditorColors | null {
  if (!isRecord(stored)) return null;
  const colors = editorColorFields.flatMap(({ field }) => {
    const color = normalizeHexColor(stored[field]);
    return color ? [[field, color]] : [];
  });
  return colors.length > 0 ? Object.fromEntries(colors) : null;
}

export function sameEditorColors(a: unknown, b: unknown): boolean {
  return JSON.stringify(normalizeEditorColors(a)) === JSON.stringify(normalizeEditorColors(b));
}

export function renderEditorColors({ prefs }: App): CustomControl {
  const select = buildElement('select', { 'aria-label': 'Color preset', onchange: choosePreset });
  const save = buildIconButton('save', 'Save as Preset', { onclick: savePreset });
  const remove = buildIconButton('trash-2', 'Delete Preset', { onclick: deletePreset });
  const lines = editorColorFields.map(({ field, label, token }) => {
    const picker = buildElement('input', {
      type: 'color',
      'aria-label': `${label} color`,
      oninput: () => setColor(field, picker.value),
    });
    const reset = buildButton('Theme', () => setColor(field, undefined), {
      title: 'Use the theme color',
      'aria-label': `Use the theme color for ${label}`,
    });
    const el = buildElement('tr', buildElement('td', `${label}:`), buildElement('td', picker, reset));
    return { el, field, token, picker, reset };
  });

  function choosePreset(): void {
    const preset = listPresets(prefs.get('waveColorPresets'))[select.selectedIndex];
    if (preset) prefs.set('waveColors', preset.colors);
  }

  function setColor(field: ColorField, color: string | undefined): void {
    prefs.set(
      'waveColors',
      normalizeEditorColors({ ...normalizeEditorColors(prefs.get('waveColors')), [field]: color }),
    );
  }

  async function savePreset(): Promise<void> {
    const typed = await promptText({
      title: 'Save Color Preset',
      label: 'Preset name:',
      value: 'My Colors',
      validate(text) {
        const name = text.trim().toLowerCase();
        if (!name) return 'Enter a name.';
        const builtIn = editorColorPresets.some((preset) => preset.name.toLowerCase() === name);
        return builtIn ? 'A built-in preset has that name.' : null;
      },
    });
    const name = typed?.trim();
    if (!name) return;
    const colors = normalizeEditorColors(prefs.get('waveColors'));
    prefs.set('waveColorPresets', [...othersThan(name), { ...colors, name }]);
    refresh();
    announce(`Saved preset ${name}`);
  }

  const othersThan = (name: string) =>
    prefs.get('waveColorPresets').filter((preset) => !('name' in preset) || preset.name !== name);

  function deletePreset(): void {
    const { name } = listPresets(prefs.get('waveColorPresets'))[select.selectedIndex];
    prefs.set('waveColorPresets', othersThan(name));
    refresh();
    announce(`Deleted preset ${name}`);
  }

  function refresh(): void {
    const colors = normalizeEditorColors(prefs.get('waveColors'));
    const presets = listPresets(prefs.get('waveColorPresets'));
    const chosen = presets.findIndex((preset) => sameEditorColors(preset.colors, colors));
    const names = presets.map(({ name, own }) => (own ? `${name} (yours)` : name));
    if (chosen < 0) names.push(customName);
    select.replaceChildren(...names.map((name) => buildElement('option', name)));
    select.selectedIndex = chosen < 0 ? presets.length : chosen;
    save.disabled = chosen >= 0;
    remove.disabled = !presets[chosen]?.own;
    // Updates the existing fields, since replacing them would close an open colour picker.
    for (const { el, field, token, picker, reset } of lines) {
      const own = colors?.[field];
      picker.value = formatHexColor(parseCssColor(own ?? themeColor(field, token)));
      el.classList.toggle('own', Boolean(own));
      reset.disabled = !own;
    }
  }

  const el = buildElement(
    'div.editor-colors',
    buildElement('div.field', buildElement('span', 'Preset:'), select, save, remove),
    buildElement(
      'table',
      { 'aria-label': 'Editor colors' },
      lines.map((line) => line.el),
    ),
  );
  return { el, refresh };
}

function listPresets(stored: readonly unknown[]): ColorPreset[] {
  const own = stored.filter((preset) => isRecord(preset) && typeof preset.name === 'string' && preset.name);
  return [
    ...editorColorPresets.map((preset) => toPreset(preset, false)),
    ...own.map((preset) => toPreset(preset as { name: string }, true)),
  ];
}

function toPreset(preset: { readonly name: string }, own: boolean): ColorPreset {
  return { name: preset.name, colors: normalizeEditorColors(preset), own };
}

/** Returns the colour of the theme. Marker types without a colour of their own use that of cue markers. */
function themeColor(field: ColorField, token: string): string {
  return (token === '--marker' && readCssVar(`--marker-${field}`)) || readCssVar(token);
}
