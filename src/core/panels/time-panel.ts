import type { App } from '../app';
import type { PanelInstance } from '../dock/panel';
import { openTimeFormatMenu, playheadTimeText } from '../shell/playhead-time';
import { redrawWhileShown } from '../ui/animation-frames';
import { buildElement, setText } from '../ui/element';
import { neighbourTimeFormat, timeFormatPrefKeys, timeFormats } from '../ui/time-format';
import './time-panel.css';

/** A panel with the playhead's time, as large as it fits. */
export function createTimePanel(app: App): PanelInstance {
  const time = buildElement('span.time-panel-digits', { translate: 'no' });
  const format = buildElement('span.time-panel-format', { 'aria-hidden': 'true' });
  const button = buildElement(
    'button.time-panel-button',
    {
      type: 'button',
      title: 'Playhead time. Click to choose the time format.',
      'aria-label': 'Playhead time',
      'aria-haspopup': 'menu',
      onclick: () => openTimeFormatMenu(app, button),
      onkeydown: stepFormat,
    },
    time,
    format,
  );

  const { redraw, show, hide } = redrawWhileShown(() => {
    const text = playheadTimeText(app);
    if (text !== time.textContent) {
      time.textContent = text;
      button.style.setProperty('--chars', String(Math.max(6, text.length)));
    }
    const id = app.prefs.get('timeFormat');
    setText(format, timeFormats.find((known) => known.id === id)?.label ?? '');
    if (app.engine.playing || app.recording) redraw();
  });

  function stepFormat(event: KeyboardEvent): void {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    event.stopPropagation();
    const step = event.key === 'ArrowDown' ? 1 : -1;
    app.prefs.set('timeFormat', neighbourTimeFormat(app.prefs.get('timeFormat'), step).id);
  }

  app.on('transport', redraw);
  app.on('active', redraw);
  app.on('prefs', (key) => {
    if (timeFormatPrefKeys.has(key)) redraw();
  });
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && ['cursor', 'edit', 'history'].includes(kind)) redraw();
  });
  return { el: buildElement('div.time-panel', button), show, hide, focus: () => button.focus() };
}
