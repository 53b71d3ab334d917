import type { App } from '../core/app';
import { UserError } from '../core/command';
import { migrateLayouts } from '../core/dock/workspaces';
import { pluralize } from '../core/pluralize';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';
import { exportSettingsFile, parseSettingsFile, settingsFileName } from './settings-file';

/** Replaces the user's settings by those of a file, after a confirmation. Returns whether it did. */
export async function importSettings(app: App): Promise<boolean> {
  const [file] = await app.files!.pickLocalFiles({ accept: '.json,application/json', multiple: false });
  if (!file) return false;
  const { values, skipped } = parseSettingsFile(parseJson(await file.text(), file.name));
  if (!(await confirmImport(file.name, Object.keys(values).length, skipped.length))) return false;
  app.prefs.replaceAll(values);
  // Sets the layout version, which older files lack. Otherwise the next start would reset the layouts that the user
  // changes from now on.
  migrateLayouts(app.prefs);
  app.commands.reloadShortcuts();
  if (app.dock && app.layoutMode === 'desktop') app.setWorkspace(app.prefs.get('workspace'));
  app.notify('Settings imported.');
  return true;
}

export async function exportSettings(app: App): Promise<void> {
  const text = JSON.stringify(exportSettingsFile(app.prefs), null, 2);
  await app.files!.downloadBlob(new Blob([text], { type: 'application/json' }), settingsFileName());
  app.setStatus('Settings exported');
}

function parseJson(text: string, name: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new UserError(`"${name}" is not a valid settings file.`);
  }
}

async function confirmImport(name: string, accepted: number, skipped: number): Promise<boolean> {
  const texts = [
    'Replace your current preferences, keyboard shortcuts, favorites and workspaces with the ' +
      `${pluralize(accepted, 'setting')} in "${name}"?`,
    skipped > 0 && `${skipped} unrecognized entr${skipped === 1 ? 'y' : 'ies'} will be ignored.`,
    'Recent files and folder locations on this device are kept.',
  ];
  const answer = await showDialog({
    title: 'Import Application Settings',
    body: buildElement(
      'div',
      { style: { maxWidth: '440px' } },
      texts.map((text) => text && buildElement('p', text)),
    ),
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'Import', value: 'import', primary: true },
    ],
  });
  return answer === 'import';
}
