import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AudioEngine } from '../../engine/engine';
import { App } from '../app';
import { Prefs } from '../prefs';
import { createCommandSearch } from './command-search';

test('Enter runs the command of the typed name, and no other if that is disabled', async () => {
  const app = new App(new AudioEngine(), new Prefs(null));
  const run = vi.fn();
  const command = (id: string, label: string, enabled = true) => ({
    id,
    label,
    enabled: () => enabled,
    run: () => run(id),
  });
  app.commands.register([
    command('edit.shortcuts', 'Keyboard Shortcuts...'),
    command('edit.cut', 'Cut', false),
    command('file.newSession', 'Multitrack Session...'),
    command('test.shuttle', 'Shuttle Reverse'),
    command('test.reversed', 'Reversed Copy'),
    command('test.reverse', 'Reverse'),
  ]);
  document.body.append(createCommandSearch(app));
  const search = page.getByPlaceholder('Search commands');
  for (const typed of ['reverse', 'cut', 'copy', 'shuttle', 'short', 'new multitrack']) {
    await userEvent.fill(search, typed);
    await userEvent.keyboard('{Enter}');
  }
  expect(run.mock.calls.flat()).toEqual([
    'test.reverse',
    'test.reversed',
    'test.shuttle',
    'edit.shortcuts',
    'file.newSession',
  ]);
});
