import { expect, test } from 'vitest';
import { AudioEngine } from '../../engine/engine';
import { App } from '../app';
import { Prefs } from '../prefs';
import { createLayoutGroup as group } from './layout';
import { checkWorkspaceName, saveWorkspaceEdits } from './workspace-edits';
import { moveWorkspace, stepWorkspace, toolbarWorkspaceNames, workspacePlaces } from './workspace-places';

function createApp(settings: Record<string, unknown> = {}): App {
  const prefs = new Prefs(null);
  Object.assign(prefs.values, { layoutVersion: 2, ...settings });
  return new App(new AudioEngine(), prefs);
}

test('layouts of an older version are reset once, except for those that the user has saved', () => {
  const layouts = { Default: group(['files']), Radio: group(['files']), constructor: group(['files']) };
  const { prefs } = createApp({
    layoutVersion: undefined,
    layouts,
    savedLayouts: { Radio: group(['files']) },
    workspace: 'Gone',
  });
  expect(Object.keys(prefs.get('layouts'))).toEqual(['Radio', 'constructor']);
  expect(prefs.get('workspace')).toBe('Default');
  prefs.set('layouts', layouts);
  expect(new App(new AudioEngine(), prefs).currentLayout()).toEqual(group(['files']));
});

test('a workspace renamed to that of a deleted one keeps its own layout', () => {
  const [mine, other] = [group(['files']), group(['levels'])];
  const app = createApp({
    customWorkspaces: { constructor: mine, Other: other },
    layouts: { constructor: mine, Other: other, Default: mine, 'Long Gone': mine },
    workspace: 'Other',
  });
  const edits = [
    { name: 'constructor', to: null },
    { name: 'Other', to: 'Draft' },
    { name: 'Draft', to: 'constructor' },
  ];
  saveWorkspaceEdits(app, edits, { bar: ['Default'], overflow: ['constructor'], hidden: [] });
  expect(app.prefs.get('customWorkspaces')).toEqual({ constructor: other });
  expect(app.prefs.get('layouts')).toEqual({ constructor: other, Default: mine });
  expect(app.prefs.get('workspace')).toBe('constructor');
  expect(app.currentLayout()).toEqual(other);
});

test('deleting the current workspace opens the first one', () => {
  const app = createApp({ customWorkspaces: { Mine: group(['files']) }, workspace: 'Mine' });
  saveWorkspaceEdits(app, [{ name: 'Mine', to: null }], {
    bar: ['Radio'],
    overflow: ['Default'],
    hidden: [],
  });
  expect(app.prefs.get('workspace')).toBe('Radio');
});

test('workspaces move by steps through all locations, and to where they are dropped', () => {
  const places = { bar: ['A', 'B'], overflow: [], hidden: ['C'] };
  expect(stepWorkspace(places, 'A', -1)).toBe(places);
  expect(stepWorkspace(places, 'C', 1)).toBe(places);
  expect(stepWorkspace(places, 'A', 1)).toEqual({ ...places, bar: ['B', 'A'] });
  expect(stepWorkspace(places, 'B', 1)).toEqual({ bar: ['A'], overflow: ['B'], hidden: ['C'] });
  expect(stepWorkspace(places, 'C', -1)).toEqual({ bar: ['A', 'B'], overflow: ['C'], hidden: [] });
  expect(moveWorkspace(places, 'C', 'bar', 1)).toEqual({ bar: ['A', 'C', 'B'], overflow: [], hidden: [] });
});

test('invalid stored locations are ignored', () => {
  const app = createApp({
    workspaceTabs: ['Gone', 3],
    workspaceHidden: 'Radio',
    workspaceOrder: ['Simple', 'Gone'],
  });
  expect(toolbarWorkspaceNames(app)).toEqual(['Arrange and Mix']);
  const { bar, overflow, hidden } = workspacePlaces(app);
  expect([bar, overflow[0], overflow.length, hidden]).toEqual([['Arrange and Mix'], 'Simple', 10, []]);
});

test.each([
  ['  ', 'Enter a name.'],
  ['x'.repeat(41), 'Use 40 characters or fewer.'],
  [' radio ', 'A workspace with that name already exists.'],
  [` ${'x'.repeat(40)} `, null],
])('the name "%s"', (text, problem) => {
  expect(checkWorkspaceName(text, ['Default', 'Radio'])).toBe(problem);
});
