import { beforeEach, expect, test } from 'vitest';
import { App } from '../../core/app';
import { defaultShortcuts } from '../../core/keyboard-map';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import { registerSettings } from '../registration';
import { showShortcutsDialog } from './dialog';
import { shortcutsAsText } from './shortcuts-as-text';

let app: App;
beforeEach(() => {
  document.body.replaceChildren();
  app = new App(new AudioEngine(), new Prefs(null));
  registerSettings(app);
  const commands = { 'edit.cut': 'Cut', 'edit.deselect': 'Deselect All', 'view.waveLayered': 'Layered' };
  app.commands.register(Object.entries(commands).map(([id, label]) => ({ id, label, run() {} })));
});

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
const press = (label: string) =>
  [...document.querySelectorAll('button')].findLast(({ textContent }) => textContent === label)!.click();
const message = () => find('.shortcut-status').textContent;

function pressKey(code: string, key: string, modifiers: KeyboardEventInit = {}): void {
  const event = new KeyboardEvent('keydown', { code, key, bubbles: true, cancelable: true, ...modifiers });
  document.activeElement!.dispatchEvent(event);
}

/** Clicks the first shortcut of a command, to change it. */
function change(command: string): void {
  const search = find('.command-tree input') as HTMLInputElement;
  search.value = command;
  search.dispatchEvent(new Event('input'));
  find('.command-row .chip').click();
}

test('a shortcut moves from one command to another, and Cancel reverts that', async () => {
  const answer = showShortcutsDialog(app);
  change('Cut');
  pressKey('ControlLeft', 'Control', { ctrlKey: true });
  pressKey('KeyD', 'd', { ctrlKey: true });
  expect(message()).toBe('Ctrl+D now runs "Cut" instead of "Deselect All".');
  expect(app.prefs.get('shortcuts')['edit.deselect']).toEqual(['Mod+Shift+A']);
  expect(app.commands.commandFor('Ctrl+X')).toBeUndefined();
  press('Undo');
  expect(app.commands.commandFor('Mod+D')).toBe('edit.deselect');

  change('Cut');
  pressKey('Escape', 'Escape');
  expect(find('.shortcuts')).not.toBeNull();
  expect(app.prefs.get('shortcuts')).toEqual({});
  change('Cut');
  pressKey('KeyT', 't', { ctrlKey: true });
  expect(message()).toBe("Ctrl+T can't be used: the browser keeps it for itself.");

  change('Cut');
  pressKey('KeyD', 'd', { ctrlKey: true });
  change('Deselect All');
  press('Reset');
  expect(app.commands.keysFor('edit.cut')).toEqual([]);
  press('Cancel');
  expect(await answer).toBeNull();
  expect(app.prefs.get('shortcuts')).toEqual({});
  expect(app.commands.commandFor('Mod+D')).toBe('edit.deselect');
});

test('shortcut sets accept any name, and stay after Cancel', async () => {
  const answer = showShortcutsDialog(app);
  change('Cut');
  pressKey('F9', 'F9');
  for (const name of ['Default Set', '__proto__']) {
    if (!find('.dialog-prompt')) find('[aria-label="Save these shortcuts as a preset"]').click();
    const input = find('.dialog-prompt input') as HTMLInputElement;
    input.value = name;
    press('Save');
    await expect
      .poll(() => find('.dialog-prompt .dialog-error')?.textContent ?? message())
      .toMatch(/default set|Saved/);
  }
  press('Cancel');
  await answer;
  expect(app.prefs.get('shortcutSet')).toBe('');
  expect(Object.entries(app.prefs.get('shortcutSets'))).toEqual([['__proto__', { 'edit.cut': ['f9'] }]]);
});

test('the copied list includes the submenus of commands', () => {
  app.commands.setShortcuts('view.waveLayered', ['F9']);
  const text = shortcutsAsText(app.commands);
  expect(text).toContain('\n  Waveform Channels > Layered\tF9');
  expect(text).toContain(`\n  Cut\t${defaultShortcuts.get('edit.cut')![0].replace('Mod', 'Ctrl')}`);
});
