import type { Command } from '../../core/command';
import { preferencePageNames } from './page-names';

/** One command for the page that was open last, and one a page. Run again, they turn the open dialog to their page. */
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
