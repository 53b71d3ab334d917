import type { App } from '../../../core/app';
import { countOf } from '../../../core/count-of';
import { buildButton } from '../../../core/ui/button';
import { buildElement } from '../../../core/ui/element';
import { announce } from '../../../core/ui/toast';
import type { CustomControl } from '../rows';

/** Brings back the notices that the user did not want to see again. */
export function renderNoticesReset({ prefs }: App): CustomControl {
  const el = buildButton('Reset All Warning Dialogs', () => {
    prefs.reset(['dismissedNotices']);
    announce('Warning dialogs will show again');
  });
  const refresh = () => {
    const { length } = prefs.get('dismissedNotices');
    el.disabled = length === 0;
    el.title = length === 0 ? 'No messages are hidden' : `Show ${countOf(length, 'hidden message')} again`;
  };
  return { el, refresh };
}

/** For what a dialog of its own does better. */
export function renderCommandButton({ commands }: App, id: string, label: string): CustomControl {
  const el = buildButton(label, () => commands.run(id));
  el.disabled = !commands.isEnabled(id);
  return { el };
}

export function renderMetadataPlaces({ dock }: App): CustomControl {
  const el = buildElement(
    'div.field',
    buildButton('Files Panel', () => dock?.openPanel('files')),
    buildButton('Metadata Panel', () => dock?.openPanel('metadata')),
  );
  return { el };
}
