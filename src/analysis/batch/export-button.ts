import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { ignoreWhileRunning } from '../../core/ui/presses';

/** Opens the export settings of a list of files. Narrow panels hide its words. */
export function buildExportButton(editSettings: () => Promise<void>): HTMLButtonElement {
  const label = 'Export Settings...';
  return buildButton(buildElement('span.wide-label', label), ignoreWhileRunning(editSettings), {
    icon: 'settings',
    title: label,
    'aria-label': label,
  });
}
