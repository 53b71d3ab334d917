import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { ignoreWhileRunning } from '../../core/ui/ignore-while-running';

/** Returns a button that opens the export settings. In narrow panels it only has an icon. */
export function buildExportButton(editSettings: () => Promise<void>): HTMLButtonElement {
  const label = 'Export Settings...';
  return buildButton(buildElement('span.wide-label', label), ignoreWhileRunning(editSettings), {
    icon: 'settings',
    title: label,
    'aria-label': label,
  });
}
