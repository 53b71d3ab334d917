import type { App } from '../app';
import { buildElement } from '../ui/element';
import './status-bar.css';
import { statusFieldTexts } from './status-fields';

/** What it takes to read a message. */
const newsMs = 4000;

/**
 * The window's last row: what just happened at the left, facts about the sound at the right. The live region
 * says the message, also while this row is hidden; here it would be read a second time.
 */
export function createStatusBar(app: App) {
  const message = buildElement('div.status-message', { role: 'status', 'aria-live': 'off' });
  const cells = buildElement('div.status-cells', { translate: 'no' });
  const el = buildElement('footer.status-bar', message, cells);

  function updateCells(): void {
    if (el.hidden || !app.statusLive) return;
    const texts = statusFieldTexts(app, app.statusLive);
    while (cells.children.length > texts.length) cells.lastChild!.remove();
    texts.forEach((text, i) => {
      const cell = cells.children[i] ?? cells.appendChild(buildElement('span'));
      if (cell.textContent !== text) cell.textContent = text;
    });
  }

  let reading: ReturnType<typeof setTimeout>;
  app.on('status', (text) => {
    el.toggleAttribute('data-news', text !== '');
    clearTimeout(reading);
    reading = setTimeout(() => el.removeAttribute('data-news'), newsMs);
  });
  app.on('status-live', updateCells);
  return {
    el,
    update() {
      el.hidden = !app.prefs.get('statusBar');
      if (message.textContent !== app.statusMessage) message.textContent = app.statusMessage;
      updateCells();
    },
  };
}
