import type { Command } from '../../core/command';
import { preferencePageNames } from './page-names';

/** A command that opens the last page, and one for each page. If the dialog is open, they switch its page. */
export const preferenceCommands: readonly Command[] = [
  {
    id: 'edit.preferences',
    label: 'Preferences...',
    run: async (app, args) => (await load())(app, args),
  },
  ...Object.entries(preferencePageNames).map(
    ([category, name]): Command => ({
      id: `prefs.${category}`,
      label: `${name}...`,
      run: async (app) => (await load())(app, { category }),
    }),
  ),
];

async function load() {
  const { openPreferences } = await import('./dialog');
  return openPreferences;
}
