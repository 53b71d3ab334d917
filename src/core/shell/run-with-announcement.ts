import type { App } from '../app';
import { commandDisplayLabel } from '../command-labels';
import { debounce } from '../ui/debounce';
import { announce, countAnnouncements } from '../ui/toast';

/** Long enough for the announcements of editors and for changes of the focus. */
const announceDelayMs = 300;

const announceLater = debounce((action: () => void) => action(), announceDelayMs);

/**
 * Runs the command of a keyboard shortcut. Announces to screen readers that it is disabled, or the new state of a
 * toggle, unless the command announces something itself or moves the focus.
 */
export async function runWithAnnouncement(app: App, id: string, held = false): Promise<void> {
  const { commands } = app;
  const name = commandDisplayLabel(id, commands.label(id));
  const wasOff = !commands.isEnabled(id);
  const wasOn = commands.isChecked(id);
  const announcementsBefore = countAnnouncements();
  const { activeElement } = document;
  await commands.run(id, held ? { held } : undefined);
  // A disabled command may still run, if it only waited for a pending edit.
  if (wasOff && !held && countAnnouncements() === announcementsBefore) announce(`${name} unavailable`);
  if (commands.isChecked(id) === wasOn) return;
  announceLater(() => {
    if (countAnnouncements() !== announcementsBefore || document.activeElement !== activeElement) return;
    announce(`${name}: ${commands.isChecked(id) ? 'on' : 'off'}`);
  });
}
