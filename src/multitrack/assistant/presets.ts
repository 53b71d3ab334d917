import type { App } from '../../core/app';
import { confirmDialog, promptText } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { announce } from '../../core/ui/toast';
import {
  applyAssistantPreset,
  listAssistantPresets,
  removeAssistantPreset,
  saveAssistantPreset,
} from '../../session/assistant/presets';
import type { AudioType, SoundAssistantSettings } from '../../session/assistant/settings';
import { buildSettingRow, type EditorContext } from './controls';

/** The list of presets of a type, with buttons to save and delete those of the user. */
export function createPresetRow(app: App, type: AudioType, { edits, subscribe }: EditorContext): HTMLElement {
  const { prefs } = app;
  const listed = () => listAssistantPresets(type, prefs.get('soundAssistantPresets'));
  let current: SoundAssistantSettings;
  const rename = (preset: string) =>
    edits.update('Sound Assistant: Preset', (settings) => ({ ...settings, preset }));

  const select = buildElement('select', {
    'aria-label': 'Preset',
    onchange() {
      const preset = listed().find(({ name }) => name === select.value);
      if (!preset) return;
      edits.update(`Sound Assistant Preset: ${preset.name}`, (settings) =>
        applyAssistantPreset(settings, preset),
      );
      announce(`Preset ${preset.name}`);
    },
  });

  async function save(): Promise<void> {
    const settings = current;
    const name = await promptText({
      title: 'Save Sound Assistant Preset',
      label: 'Preset name:',
      value: settings.preset,
      confirm: 'Save',
      validate(text) {
        try {
          saveAssistantPreset({}, text, settings);
          return null;
        } catch (error) {
          return (error as Error).message;
        }
      },
    });
    if (name === null) return;
    prefs.set(
      'soundAssistantPresets',
      saveAssistantPreset(prefs.get('soundAssistantPresets'), name, settings),
    );
    rename(name.trim());
    app.notify(`Preset "${name.trim()}" saved.`);
  }

  async function remove(): Promise<void> {
    const name = current.preset;
    const message = `Delete the preset "${name}"?`;
    if (!(await confirmDialog({ title: 'Delete Preset?', message, confirm: 'Delete', danger: true }))) return;
    prefs.set('soundAssistantPresets', removeAssistantPreset(prefs.get('soundAssistantPresets'), type, name));
    rename('');
  }

  const removeButton = buildIconButton('trash-2', 'Delete preset', { onclick: remove });
  const saveButton = buildIconButton('bookmark-plus', 'Save settings as a preset', {
    title: 'Save as preset',
    onclick: save,
  });
  subscribe(({ settings }) => {
    current = settings;
    const presets = listed();
    const shown = presets.find(({ name }) => name === settings.preset);
    select.replaceChildren(
      buildElement('option', { value: '', disabled: true }, '(Custom)'),
      ...presets.map(({ name, user }) =>
        buildElement('option', { value: name }, user ? `${name} (mine)` : name),
      ),
    );
    select.value = shown?.name ?? '';
    removeButton.disabled = !shown?.user;
  });
  return buildSettingRow('Preset', buildElement('div.preset-choice', select, saveButton, removeButton));
}
