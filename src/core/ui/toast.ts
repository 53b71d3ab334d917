import { buildElement } from './element';
import './toast.css';

const toastMs = 3500;
const errorToastMs = 6000;
const announceDelayMs = 30;

let container: HTMLElement | undefined;
let announceTimer: ReturnType<typeof setTimeout>;
let announcementCount = 0;

/** Shows a short notice at the bottom of the window and announces it to screen readers. Returns its element. */
export function showToast(message: string, { error = false, warning = false } = {}): HTMLElement {
  if (!container?.isConnected) {
    container = buildElement('div.toasts', { 'aria-live': 'off' });
    document.body.append(container);
  }
  const role = error ? 'alert' : 'status';
  const toast = buildElement(error ? 'div.toast.error' : 'div.toast', { role, dataset: { message } }, [
    buildElement('span', message),
  ]);
  // A repeated notice replaces the earlier one, whose text the browser may have translated.
  const same = ([...container.children] as HTMLElement[]).find(({ dataset }) => dataset.message === message);
  if (same) same.replaceWith(toast);
  else container.append(toast);
  // Errors are announced by their role "alert", and must not be read twice.
  if (!error) announce(message);
  setTimeout(() => toast.remove(), error || warning ? errorToastMs : toastMs);
  return toast;
}

/**
 * Announces a text to screen readers, even if it is the same as before. Of several in quick succession, only the last
 * one is read.
 */
export function announce(text: string): void {
  announcementCount++;
  const region = document.getElementById('live-region');
  if (!region) return;
  region.textContent = '';
  clearTimeout(announceTimer);
  announceTimer = setTimeout(() => {
    region.textContent = text;
  }, announceDelayMs);
}

/** The number of announcements so far. Compare it later to find out whether there was another one. */
export function countAnnouncements(): number {
  return announcementCount;
}
