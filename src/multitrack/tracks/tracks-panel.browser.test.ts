import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import type { SessionDocument } from '../../session/document';
import { createTracksPanel } from './tracks-panel';

const run = vi.fn();
let session: SessionDocument;
let el: HTMLElement;

beforeEach(() => {
  run.mockClear();
  const app = new App(new AudioEngine(), new Prefs(null));
  const names = ['Voice', 'Guitar', '<i>Bass</i>'];
  const tracks = names.map((name, i) => ({ id: `t${i}`, name, type: 'audio', hidden: i === 1 }));
  const selectTrack = (id: string) => {
    Object.assign(session, { selectedTrack: id });
    app.emit('doc-change', session, { kind: 'selection' });
  };
  session = {
    kind: 'session',
    selectedTrack: 't0',
    selection: { start: 0, end: 0 },
    state: { tracks },
    selectTrack,
  } as unknown as SessionDocument;
  app.active = session;
  for (const id of ['mt.toggleTrackVisibility', 'mt.renameTrack']) {
    app.commands.register({ id, label: id, run: (_, args) => run(id, args?.id) });
  }
  const panel = createTracksPanel(app);
  el = panel.el;
  document.body.replaceChildren(el);
  panel.show!();
});

const row = (name: string) =>
  [...el.querySelectorAll<HTMLElement>('[role=option]')].find((option) =>
    option.textContent!.includes(name),
  )!;

test('the eye shows a hidden track without selecting it, and a double-click renames', async () => {
  await userEvent.click(row('Guitar').querySelector('button')!);
  expect(run).toHaveBeenLastCalledWith('mt.toggleTrackVisibility', 't1');
  expect(session.selectedTrack).toBe('t0');
  await userEvent.click(row('Bass'));
  const bass = row('Bass');
  await new Promise(requestAnimationFrame);
  expect(row('Bass')).toBe(bass);
  await userEvent.dblClick(bass);
  expect(run).toHaveBeenLastCalledWith('mt.renameTrack', 't2');
  expect(session.selectedTrack).toBe('t2');
});

test('arrow keys move between rows, and select visible tracks only', async () => {
  row('Voice').focus();
  await userEvent.keyboard('{ArrowDown}');
  await expect.poll(() => document.activeElement).toBe(row('Guitar'));
  await userEvent.keyboard('{F2}');
  expect(run).toHaveBeenLastCalledWith('mt.renameTrack', 't1');
  // Hidden tracks aren't selected, since edits there would be invisible.
  expect(session.selectedTrack).toBe('t0');
  await userEvent.keyboard('{ArrowDown}');
  expect(session.selectedTrack).toBe('t2');
  // When a track is hidden, another one is selected.
  const tracks = session.state.tracks.map((track) => ({ ...track, hidden: track.id !== 't0' }));
  Object.assign(session, { state: { tracks } });
  session.selectTrack('t0');
  await expect.poll(() => document.activeElement!.ariaLabel).toBe('<i>Bass</i> (hidden)');
});

test('the search narrows the list', async () => {
  await userEvent.type(el.querySelector('input')!, 'GUI');
  expect(el.querySelectorAll('[role=option]').length).toBe(1);
  await userEvent.type(el.querySelector('input')!, 'x');
  expect(el.textContent).toContain('No matching tracks');
});

test('Space toggles the visibility of a row focused by keyboard, and controls playback after a click', async () => {
  const left = vi.fn();
  el.addEventListener('keydown', ({ key }) => key === ' ' && left());
  for (const name of ['Guitar', 'Voice']) {
    await userEvent.click(row(name));
    await userEvent.keyboard(' ');
  }
  expect([left.mock.calls.length, run.mock.calls.length]).toEqual([2, 0]);
  await userEvent.keyboard('{ArrowDown} ');
  expect(run).toHaveBeenLastCalledWith('mt.toggleTrackVisibility', 't1');
  await userEvent.click(row('Bass'));
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Tab} ');
  expect(run).toHaveBeenLastCalledWith('mt.toggleTrackVisibility', 't2');
});
