import type { App } from '../app';
import { buildElement, setText } from '../ui/element';
import './status-bar.css';
import { statusFieldTexts } from './status-fields';

/** The time to read a message. */
const messageMs = 4000;

/**
 * The last row of the window: messages at the left, facts about the audio at the right. The live region announces the
 * messages, even while this row is hidden, so that screen readers ignore them here.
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
      setText(cell, text);
    });
  }

  let messageTimer: ReturnType<typeof setTimeout>;
  app.on('status', (text) => {
    el.toggleAttribute('data-has-message', text !== '');
    clearTimeout(messageTimer);
    messageTimer = setTimeout(() => el.removeAttribute('data-has-message'), messageMs);
  });
  app.on('status-live', updateCells);
  return {
    el,
    update() {
      el.hidden = !app.prefs.get('statusBar');
      setText(message, app.statusMessage);
      updateCells();
    },
  };
}
