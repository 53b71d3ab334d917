import type { App } from '../app';
import { buildElement } from '../ui/element';
import { type ButtonEntry, commandButtons, refreshCommandButtons } from './command-buttons';
import { openTimeFormatMenu, playheadTimeText, playheadTimeWidth } from './playhead-time';
import './transport-bar.css';
import { transportButtonBar } from './transport-buttons';

export const zoomButtons: readonly ButtonEntry[] = [
  ['view.zoomInAmp', 'zoom-in-amp', 'Zoom In (Amplitude)'],
  ['view.zoomOutAmp', 'zoom-out-amp', 'Zoom Out (Amplitude)'],
  ['view.zoomInTime', 'zoom-in-time', 'Zoom In (Time)'],
  ['view.zoomOutTime', 'zoom-out-time', 'Zoom Out (Time)'],
  ['view.zoomFull', 'zoom-full', 'Zoom Out Full (All Axes)'],
  ['view.zoomInPoint', 'zoom-in-point', 'Zoom In at In Point'],
  ['view.zoomOutPoint', 'zoom-out-point', 'Zoom In at Out Point'],
  ['view.zoomSelection', 'zoom-selection', 'Zoom to Selection'],
  ['view.zoomResetTime', 'zoom-reset', 'Zoom Reset (Time)'],
  ['view.zoomInTrack', 'zoom-in-track', 'Zoom In Full (Selected Track)'],
];

/** The bar under the editor: the time, the transport and the zoom. */
export function createTransportBar(app: App) {
  const transport = transportButtonBar(app);
  const zoom = commandButtons(app, zoomButtons);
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
    buildElement('div.zoom-buttons', zoom),
  ]);

  let width = 0;

  /** Writes the time when it has changed. Cheap enough for every display frame. */
  function tick(): void {
    const text = playheadTimeText(app);
    const needed = playheadTimeWidth(app);
    if (digits.textContent !== text) digits.textContent = text;
    if (width !== needed) time.style.setProperty('--ems', String(needed));
    width = needed;
  }

  return {
    el,
    tick,
    update() {
      transport.update();
      refreshCommandButtons(app, zoom);
      time.classList.toggle('idle', !app.active);
      tick();
    },
  };
}
