import type { App } from './app';
import type { Prefs } from './prefs';
import { showDialog } from './ui/dialog';
import { buildElement } from './ui/element';
import { buildCheckBox } from './ui/form';
import './one-time-notice.css';

export interface OneTimeNotice {
  /** Identifies the notice in the list of dismissed ones. */
  readonly id: string;
  readonly title: string;
  /** A paragraph, or several. */
  readonly message: string | readonly string[];
  readonly confirm?: string;
  /** Empty: no Cancel button. */
  readonly cancel?: string;
}

export function isNoticeDismissed(prefs: Prefs, id: string): boolean {
  return prefs.get('dismissedNotices').includes(id);
}

export function dismissNotice(prefs: Prefs, id: string): void {
  prefs.set('dismissedNotices', [...new Set([...prefs.get('dismissedNotices'), id])]);
}

/**
 * Shows a notice before an action, unless the user has dismissed it for good. Resolves to false if the user cancels.
 */
export async function showNotice({ prefs }: App, notice: OneTimeNotice): Promise<boolean> {
  const { id, title, message, confirm = 'OK', cancel = 'Cancel' } = notice;
  if (isNoticeDismissed(prefs, id)) return true;
  const { el, box } = buildCheckBox("Don't show this again", false);
  const paragraphs = [message].flat().map((text) => buildElement('p.dialog-message', text));
  const answer = await showDialog({
    title,
    body: buildElement('div.one-time-notice', ...paragraphs, el),
    buttons: [
      ...(cancel ? [{ label: cancel, value: null }] : []),
      { label: confirm, value: 'ok', primary: true },
    ],
  });
  if (answer !== 'ok') return false;
  if (box.checked) dismissNotice(prefs, id);
  return true;
}
