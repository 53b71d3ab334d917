import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { AudioEngine } from '../../engine/engine';
import { App } from '../app';
import { cancellation } from '../command';
import { Prefs } from '../prefs';
import { EventLog, installEventLog, sortEvents } from './event-log';
import { createEventsPanel } from './events-panel';

test('the log keeps the newest events, and never reuses ids', () => {
  const log = new EventLog(3, () => 0);
  for (const message of ['a', 'b', ' ', 'c', 'd']) log.add({ message });
  log.remove([4]);
  log.add({ message: 'e' });
  expect(log.entries.map(({ id, message }) => `${id}${message}`)).toEqual(['2b', '3c', '5e']);
  const clears = vi.fn();
  log.on('change', clears);
  log.clear();
  log.clear();
  expect(clears).toHaveBeenCalledOnce();
});

test.each([
  ['time', 'asc', [1, 2, 3]],
  ['time', 'desc', [3, 2, 1]],
  ['name', 'asc', [2, 1, 3]],
  ['type', 'asc', [3, 1, 2]],
] as const)('sorted by %s %s', (column, direction, ids) => {
  const log = new EventLog(10, () => 0);
  log.add({ name: 'take 10', message: 'x', type: 'warning' });
  log.add({ name: 'Take 2', message: 'x' });
  log.add({ name: 'take 10', message: 'x', type: 'error' });
  expect(sortEvents(log.entries, column, direction).map(({ id }) => id)).toEqual(ids);
});

test('the log records notices, status messages, dropouts and unhandled errors', async () => {
  const app = new App(new AudioEngine(), new Prefs(null));
  const log = installEventLog(app);
  app.notify('No room', { error: true });
  app.setStatus('Ready');
  app.setStatus('Ready');
  app.setStatus('');
  app.engine.emit('underrun', { key: 'a', frame: 0, at: 48000 });
  app.engine.emit('output-underrun', { seconds: 0.0107, at: 48000 });
  dispatchEvent(new ErrorEvent('error', { message: 'Broken' }));
  const reject = (reason?: unknown) =>
    dispatchEvent(new PromiseRejectionEvent('unhandledrejection', { promise: Promise.resolve(), reason }));
  reject(cancellation());
  reject();
  expect(log.entries.map(({ type, message }) => `${type}: ${message}`)).toEqual([
    'error: No room',
    'info: Ready',
    'warning: Playback dropout: audio data did not arrive in time.',
    'warning: Playback dropout: the mix was not ready in time for 11 ms of sound.',
    'error: Broken',
    'error: Unknown error',
  ]);
});

test('rows are selected and deleted by mouse and keyboard, and messages are not parsed as HTML', async () => {
  const app = new App(new AudioEngine(), new Prefs(null));
  const log = installEventLog(app);
  for (const message of ['a', 'b', '<b>c</b>', 'd']) log.add({ message });
  const panel = createEventsPanel(app);
  document.body.replaceChildren(panel.el);
  panel.show!();
  const rows = () => [...panel.el.querySelectorAll<HTMLTableRowElement>('tbody tr')];
  const selected = () =>
    rows()
      .filter((row) => row.ariaSelected === 'true')
      .map((row) => row.cells[3].textContent);
  await userEvent.click(rows()[0]);
  await userEvent.click(rows()[2], { modifiers: ['Control'] });
  await userEvent.click(rows()[3], { modifiers: ['Control', 'Shift'] });
  expect(selected()).toEqual(['a', '<b>c</b>', 'd']);
  await userEvent.click(rows()[1]);
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}');
  expect(selected()).toEqual(['b', '<b>c</b>']);
  await userEvent.keyboard('{Delete}');
  expect(log.entries.map(({ message }) => message)).toEqual(['a', 'd']);
  expect(selected()).toEqual(['d']);
  await userEvent.keyboard('{Delete}{Delete}');
  expect(panel.el.textContent).toContain('No events.');
});
