import type { App } from '../../../core/app';
import { pluralize } from '../../../core/pluralize';
import { buildButton } from '../../../core/ui/button';
import { buildElement } from '../../../core/ui/element';
import { announce } from '../../../core/ui/toast';
import { hasOriginFiles } from '../../../files/origin/origin-folder';
import type { CustomControl } from '../rows';

/** A button that restores dismissed notices. */
export function renderNoticesReset({ prefs }: App): CustomControl {
  const el = buildButton('Reset All Warning Dialogs', () => {
    prefs.reset(['dismissedNotices']);
    announce('Warning dialogs will show again');
  });
  const refresh = () => {
    const { length } = prefs.get('dismissedNotices');
    el.disabled = length === 0;
    el.title = length === 0 ? 'No messages are hidden' : `Show ${pluralize(length, 'hidden message')} again`;
  };
  return { el, refresh };
}

/** A button that opens automatic copies. If the browser doesn't allow any, a note says so. */
export function renderCopiesButton({ commands }: App, id: string, label: string): CustomControl {
  const button = buildButton(label, () => commands.run(id), { disabled: !commands.isEnabled(id) });
  const missing = buildElement('p.help', { hidden: true }, [
    'This browser lets the page keep no copies here, as in a private window or with cookies blocked. Save or download your work to keep it.',
  ]);
  void hasOriginFiles().then((has) => {
    missing.hidden = has;
  });
  return { el: buildElement('div', button, missing) };
}

export function renderMetadataButtons({ dock }: App): CustomControl {
  const el = buildElement(
    'div.field',
    buildButton('Files Panel', () => dock?.openPanel('files')),
    buildButton('Metadata Panel', () => dock?.openPanel('metadata')),
  );
  return { el };
}
