import { beforeEach, expect, test } from 'vitest';
import { App } from '../../core/app';
import { Prefs, prefsStorageKey } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import { registerRecording } from '../../recording/registration';
import { preferenceCommands } from './commands';
import { openPreferences, preferencePages } from './dialog';
import { searchPreferences } from './search';
import { preferenceTable } from './table';

let app: App;
beforeEach(() => {
  localStorage.clear();
  document.body.replaceChildren();
  app = new App(new AudioEngine(), new Prefs());
  registerRecording(app);
});

const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)!;
const press = (label: string) =>
  [...document.querySelectorAll('button')].findLast(({ textContent }) => textContent === label)!.click();

/** The control of the row with this name. */
function control<Found extends HTMLElement>(label: string): Found {
  const name = [...document.querySelectorAll('.preferences label')].find(
    ({ textContent }) => textContent === label,
  ) as HTMLLabelElement;
  return name.control as Found;
}

function type(field: HTMLInputElement | HTMLSelectElement, value: string, event = 'change'): void {
  field.value = value;
  field.dispatchEvent(new Event(event, { bubbles: true }));
}

test('a search shows the first page with matching rows', async () => {
  const found = (query: string) =>
    searchPreferences(preferencePages(), query).map(({ page, item }) => `${page.label}: ${item.label}`);
  expect(found('buffer')).toEqual(['Audio Hardware: Latency']);
  expect(found('latency')).toHaveLength(2);
  expect(found('crossfade')).toHaveLength(3);
  expect(found('  ')).toEqual([]);

  const answer = openPreferences(app);
  type(find('.preferences [type="search"]'), 'buffer', 'input');
  expect(find('.preferences h3').textContent).toBe('Audio Hardware');
  expect(find('.preferences [role="status"]').textContent).toBe('1 matching option');
  press('OK');
  expect(await answer).toBe(true);
});

test('changes apply at once, and Cancel reverts only those of the dialog', async () => {
  app.prefs.set('tempo', 90);
  app.prefs.set('soloExclusive', true);
  const before = JSON.parse(localStorage.getItem(prefsStorageKey)!);
  const answer = openPreferences(app, { category: 'time' });
  type(control('Tempo'), '5000');
  expect(app.prefs.get('tempo')).toBe(400);
  // Enter confirms the field, but doesn't close the dialog.
  control('Tempo').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(openPreferences(app, { category: 'multitrack' })).toBe(answer);
  const shared = control<HTMLInputElement>('Non-exclusive: several tracks can be soloed');
  shared.click();
  expect(app.prefs.get('soloExclusive')).toBe(false);
  press('Reset All');
  press('Reset All');
  await expect
    .poll(() => find('.preferences [role="status"]').textContent)
    .toBe('All preferences restored to their defaults.');
  // Changes from outside the dialog stay.
  app.prefs.set('recent', [{ name: 'Take.wav' }]);
  press('Cancel');
  expect(await answer).toBe(null);
  expect(app.statusMessage).toBe('Preference changes canceled');
  expect(JSON.parse(localStorage.getItem(prefsStorageKey)!)).toEqual({
    ...before,
    prefsCategory: 'multitrack',
    recent: [{ name: 'Take.wav' }],
  });
});

test('Cancel keeps settings that another tab has changed meanwhile', async () => {
  const answer = openPreferences(app, { category: 'time' });
  type(control('Tempo'), '90');
  const stored = JSON.parse(localStorage.getItem(prefsStorageKey)!);
  localStorage.setItem(prefsStorageKey, JSON.stringify({ ...stored, theme: 'light' }));
  dispatchEvent(new StorageEvent('storage', { key: prefsStorageKey, storageArea: localStorage }));
  press('Cancel');
  await answer;
  expect([app.prefs.get('tempo'), app.prefs.get('theme')]).toEqual([120, 'light']);
});

test('the command switches the page of an open dialog', async () => {
  app.commands.register(preferenceCommands);
  for (const [category, heading] of [
    ['time', 'Time Display'],
    ['video', 'Video'],
  ]) {
    void app.commands.run('edit.preferences', { category });
    await expect.poll(() => find('.preferences h3')?.textContent).toBe(heading);
  }
  press('Cancel');
});

test('rows are disabled by the settings that they depend on, and keep unknown values', () => {
  app.prefs.set('historyLimit', 1000);
  app.prefs.set('autoScroll', false);
  void openPreferences(app, { category: 'general' });
  expect(control<HTMLSelectElement>('Undo history steps').selectedOptions[0].textContent).toBe('1000');
  void openPreferences(app, { category: 'playback' });
  const follows = control<HTMLInputElement>('Page by page');
  expect(follows.disabled).toBe(true);
  control('Scroll the view to follow the playhead').click();
  expect(follows.disabled).toBe(false);
  void openPreferences(app, { category: 'data' });
  const crossfades = control<HTMLInputElement>('Crossfade the edges of processed audio over');
  const length = find<HTMLInputElement>(`[aria-label="Crossfade the edges of processed audio over (ms)"]`);
  expect(length.disabled).toBe(true);
  crossfades.focus();
  crossfades.click();
  expect(length.disabled).toBe(false);
  press('Cancel');
});

test('every row can be built', () => {
  void openPreferences(app);
  for (const { id, label } of preferenceTable) {
    void openPreferences(app, { category: id });
    expect(find('.preferences h3').textContent).toBe(label);
  }
  expect(preferenceTable.flatMap(({ sections }) => sections.flatMap(({ items }) => items))).toHaveLength(97);
  press('Cancel');
});
