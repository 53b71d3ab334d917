import { buildElement } from './element';
import './toast.css';

const toastMs = 3500;
const errorToastMs = 6000;
const announceDelayMs = 30;

let container: HTMLElement | undefined;
let announcing: ReturnType<typeof setTimeout>;
let announced = 0;

/** Shows a short notice at the bottom of the window and has it read out. Returns its element. */
export function showToast(message: string, { error = false } = {}): HTMLElement {
  if (!container?.isConnected) {
    container = buildElement('div.toasts', { 'aria-live': 'off' });
    document.body.append(container);
  }
  const toast = buildElement(error ? 'div.toast.error' : 'div.toast', { role: error ? 'alert' : 'status' }, [
    buildElement('span', message),
  ]);
  // Whoever tries again reads one notice, not a pile of them.
  const same = [...container.children].find(({ textContent }) => textContent === message);
  if (same) same.replaceWith(toast);
  else container.append(toast);
  // An error is read out by its own role; saying it here too would read it twice.
  if (!error) announce(message);
  setTimeout(() => toast.remove(), error ? errorToastMs : toastMs);
  return toast;
}

/** Has a screen reader say the text, also when it said the same one just before. Of several at once, the last. */
export function announce(text: string): void {
  announced++;
  const region = document.getElementById('live-region');
  if (!region) return;
  region.textContent = '';
  clearTimeout(announcing);
  announcing = setTimeout(() => {
    region.textContent = text;
  }, announceDelayMs);
}

/** How often something was said: by that one tells later whether there was news meanwhile. */
export function countAnnouncements(): number {
  return announced;
}
