import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { App } from './app';
import { type Command, UserError } from './command';
import { CommandRegistry } from './commands';
import { Prefs } from './prefs';

const command = (id: string, shortcut?: string | string[], more: Partial<Command> = {}): Command => ({
  id,
  label: id,
  shortcut,
  run: () => id,
  ...more,
});

/** Creates a registry for an App with only the parts that it uses. */
function createRegistry(shortcuts: Record<string, unknown> = {}) {
  const prefs = new Prefs(null);
  prefs.values = { shortcuts };
  const app = { prefs, notify: vi.fn(), active: null, documentKinds: new Map(), lastCommand: null };
  return { app, prefs, commands: new CommandRegistry(app as unknown as App) };
}

beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => void vi.restoreAllMocks());

test('registering a command again replaces it and keeps its position', () => {
  const { commands } = createRegistry();
  commands.register([command('a'), command('b'), command('a', undefined, { label: 'Again' })]);
  expect([...commands.commands.keys()]).toEqual(['a', 'b']);
  expect(commands.label('a')).toBe('Again');
});

test('assigning a key to a command removes it from all others, also in the settings', () => {
  const { commands, prefs } = createRegistry();
  commands.register([command('a', ['K', 'L']), command('b'), command('c', 'k')]);
  commands.setShortcuts('b', ['K']);
  expect(['a', 'b', 'c'].map((id) => commands.keysFor(id))).toEqual([['L'], ['K'], []]);
  expect(prefs.get('shortcuts')).toEqual({ a: ['L'], b: ['K'], c: [] });
  expect(commands.commandFor('k')).toBe('b');
});

test('custom keys override the keyboard map, which overrides the keys of a command', () => {
  const { commands, prefs } = createRegistry();
  commands.register([command('file.close', 'Q'), command('marker.add'), command('clip.ungroup', 'U')]);
  expect(commands.keysFor('file.close')).toEqual(['Mod+W', 'Alt+W']);
  expect(commands.keysFor('clip.ungroup')).toEqual([]);
  expect(commands.commandFor('F8')).toBe('marker.add');
  prefs.set('shortcuts', { 'marker.add': ['F7'] });
  commands.reloadShortcuts();
  expect([commands.keysFor('marker.add'), commands.commandFor('F8')]).toEqual([['F7'], undefined]);
});

test('invalid stored keys are ignored, and commands still register', () => {
  const { commands } = createRegistry({ a: 5, b: 'Mod+X', c: [null], d: [], e: ['E'] });
  commands.register(['a', 'b', 'c', 'd', 'e'].map((id) => command(id, 'Mod+Z')));
  const keys = ['a', 'b', 'c', 'd', 'e'].map((id) => commands.keysFor(id));
  expect(keys).toEqual([['Mod+Z'], ['Mod+Z'], ['Mod+Z'], [], ['E']]);
});

test.each([
  [['Mod+N', 'Alt+N'], 'Alt+N'],
  [['F11'], ''],
  [[], ''],
])('for the keys %j, menus show "%s"', (keys, shown) => {
  const { commands } = createRegistry();
  commands.register(command('a', keys));
  expect(commands.shortcutLabel('a')).toBe(shown);
});

test('the kind of the active document overrides commands, and adds its own', async () => {
  const { app, commands } = createRegistry();
  const cut = { label: 'Cut Clips', enabled: () => true, run: () => 'clips' };
  app.documentKinds.set('session', { commands: { 'edit.cut': cut, 'clip.own': { run: () => 'own' } } });
  commands.register(command('edit.cut', 'Mod+X', { enabled: () => false }));
  expect(commands.isEnabled('edit.cut')).toBe(false);
  Object.assign(app, { active: { kind: 'session' } });
  expect([commands.label('edit.cut'), commands.label('clip.own')]).toEqual(['Cut Clips', 'clip.own']);
  expect([await commands.run('edit.cut'), await commands.run('clip.own')]).toEqual(['clips', 'own']);
});

test('commands with afterEdits wait for a pending edit, and act on the file that was active; others run at once', async () => {
  const { app, commands } = createRegistry();
  const [healed, other] = ['healed', 'other'].map((id) => ({ id, kind: 'audio' }));
  const open = new Set([healed, other]);
  const activate = (document: typeof healed) =>
    open.has(document) && Object.assign(app, { active: document });
  Object.assign(app, { activate });
  const run = vi.fn(() => (app.active as unknown as typeof healed).id);
  commands.register([
    command('edit.cut', undefined, { afterEdits: true, run }),
    command('marker.add', undefined, { run }),
  ]);
  const press = async (id: string, meanwhile: () => void) => {
    activate(Object.assign(healed, { pendingEdit: Promise.resolve() }));
    const pressed = commands.run(id);
    meanwhile();
    return pressed;
  };
  expect(await press('edit.cut', () => activate(other))).toBe('healed');
  expect(await press('marker.add', () => expect(run).toHaveBeenCalledTimes(2))).toBe('healed');
  const close = () => open.delete(healed) && activate(other);
  expect(await press('edit.cut', close)).toBeUndefined();
});

test.each([
  ['a user error', new UserError('Nothing selected.'), 'Nothing selected.', 0],
  ['any other error', new Error('Broken'), 'Broken', 1],
  ['an error without words', new Error(), 'Something went wrong.', 1],
])('%s is shown, and logged only if it is unexpected', async (_, error, message, logged) => {
  const { app, commands } = createRegistry();
  const after = vi.fn();
  commands.watch({ after });
  commands.register(command('a', undefined, { repeatable: true, run: () => Promise.reject(error) }));
  expect(await commands.run('a')).toBeUndefined();
  expect(app.notify).toHaveBeenCalledWith(message, { error: true });
  expect(console.error).toHaveBeenCalledTimes(logged);
  expect(after).not.toHaveBeenCalled();
  expect(app.lastCommand).toBeNull();
});

test('disabled and unknown commands do nothing, without a notice', async () => {
  const { app, commands } = createRegistry();
  const before = vi.fn();
  commands.watch({ before });
  const run = vi.fn();
  const fails = () => {
    throw new Error('No document');
  };
  commands.register([
    command('off', '', { run, enabled: () => false }),
    command('fails', '', { run, enabled: fails }),
  ]);
  await Promise.all(['off', 'fails', 'unknown'].map((id) => commands.run(id)));
  expect([run, before, app.notify].map(({ mock }) => mock.calls.length)).toEqual([0, 0, 0]);
});

test('the last repeatable command is stored with its arguments', async () => {
  const { app, commands } = createRegistry();
  const cancelled = { repeatable: true, run: () => false };
  commands.register([command('a', '', { repeatable: true }), command('b'), command('c', '', cancelled)]);
  await commands.run('a', { gain: 3 });
  await commands.run('b');
  await commands.run('c');
  expect(app.lastCommand).toEqual({ id: 'a', args: { gain: 3 } });
});
