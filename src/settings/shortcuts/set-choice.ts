import { confirmDialog, promptText } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import type { ShortcutSets } from './shortcut-sets';

/** A select with the named sets, and buttons to save and delete them. `act` makes a change and shows a message. */
export function createSetChoice(sets: ShortcutSets, act: (change: () => void, message: string) => void) {
  const select = buildElement('select', {
    'aria-label': 'Shortcut preset',
    onchange() {
      const name = select.value;
      act(() => sets.use(name), name ? `Using the "${name}" preset.` : 'Using the default shortcuts.');
    },
  });
  const save = buildIconButton('save', 'Save these shortcuts as a preset', {
    title: 'Save as Preset',
    async onclick() {
      const typed = await promptText({
        title: 'Save Shortcut Preset',
        label: 'Name:',
        value: sets.active || 'My Shortcuts',
        confirm: 'Save',
        validate(text) {
          const name = text.trim().toLowerCase();
          if (!name) return 'Enter a name.';
          const isDefault = name === 'default' || name === 'default set';
          return isDefault ? 'The default set cannot be replaced. Choose another name.' : null;
        },
      });
      const name = typed?.trim();
      if (name) act(() => sets.save(name), `Saved the "${name}" preset.`);
    },
  });
  const remove = buildIconButton('trash-2', 'Delete this preset', {
    title: 'Delete Preset',
    async onclick() {
      const name = sets.active;
      const confirmed = await confirmDialog({
        title: 'Delete Shortcut Preset',
        message: `Delete the "${name}" preset? The shortcuts in use now stay as they are.`,
        confirm: 'Delete',
        danger: true,
      });
      if (confirmed) act(() => sets.delete(name), `Deleted the "${name}" preset.`);
    },
  });

  return {
    controls: [select, save, remove],
    refresh() {
      const { active, modified, names } = sets;
      const options = [
        ['', `Default Set ${!active && modified ? '(modified)' : '(read-only)'}`],
        ...names.map((name) => [name, name === active && modified ? `${name} (modified)` : name]),
      ];
      select.replaceChildren(...options.map(([value, label]) => buildElement('option', { value }, label)));
      select.value = active;
      remove.disabled = !active;
      save.disabled = !active && !modified;
    },
  };
}
