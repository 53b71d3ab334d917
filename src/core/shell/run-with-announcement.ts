import type { App } from '../app';
import { commandDisplayLabel } from '../command-labels';
import { debounce } from '../ui/debounce';
import { announce, countAnnouncements } from '../ui/toast';

/** Comes after what editors say of an edit, and waits for a focus that moves. */
const tellDelayMs = 300;

const tellSoon = debounce((tell: () => void) => tell(), tellDelayMs);

/**
 * Runs the command of a key press. Who sees neither its button nor its menu hears when it is off, and how what it has
 * switched stands now, unless the command says more itself or takes the focus elsewhere.
 */
export async function runWithAnnouncement(app: App, id: string, held = false): Promise<void> {
  const { commands } = app;
  const name = commandDisplayLabel(id, commands.label(id));
  const wasOff = !commands.isEnabled(id);
  const wasOn = commands.isChecked(id);
  const said = countAnnouncements();
  const { activeElement } = document;
  await commands.run(id, held ? { held } : undefined);
  // It runs all the same where it only waited for an edit that was still worked out.
  if (wasOff && !held && countAnnouncements() === said) announce(`${name} unavailable`);
  if (commands.isChecked(id) === wasOn) return;
  tellSoon(() => {
    if (countAnnouncements() !== said || document.activeElement !== activeElement) return;
    announce(`${name}: ${commands.isChecked(id) ? 'on' : 'off'}`);
  });
}
