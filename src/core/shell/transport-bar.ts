import type { App } from '../app';
import { buildElement, setText } from '../ui/element';
import { commandButtonRow } from './command-buttons';
import { openTimeFormatMenu, playheadTimeText, playheadTimeWidth } from './playhead-time';
import './transport-bar.css';
import { transportButtonBar } from './transport-buttons';

/** The bar below the editor: time, transport and zoom. */
export function createTransportBar(app: App) {
  const transport = transportButtonBar(app);
  const zoom = commandButtonRow(app);
  const digits = buildElement('span', { translate: 'no' });
  const time = buildElement(
    'button.playhead-time',
    {
      type: 'button',
      title: 'Playhead time. Click to choose the time format.',
      'aria-label': 'Playhead time',
      'aria-haspopup': 'menu',
      onclick: () => openTimeFormatMenu(app, time, { above: true }),
    },
    buildElement('span', digits),
  );
  const el = buildElement('div.transport-bar', { role: 'toolbar', 'aria-label': 'Transport' }, [
    time,
    buildElement('div.transport-buttons', transport.list),
    buildElement('div.zoom-buttons', zoom.list),
  ]);

  let width = 0;

  /** Updates the time. Cheap enough for every display frame, since it only writes changes. */
  function tick(): void {
    const text = playheadTimeText(app);
    const needed = playheadTimeWidth(app);
    setText(digits, text);
    if (width !== needed) time.style.setProperty('--ems', String(needed));
    width = needed;
  }

  return {
    el,
    tick,
    update() {
      transport.update();
      zoom.update();
      time.classList.toggle('idle', !app.active);
      tick();
    },
  };
}
