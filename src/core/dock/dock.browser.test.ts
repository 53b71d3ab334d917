import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import '../../styles/base.css';
import type { App } from '../app';
import { buildElement } from '../ui/element';
import { openPopupMenu } from '../ui/menu';
import { drag } from '../ui/test-pointer';
import { Dock } from './dock';
import { createLayoutColumn as column, createLayoutGroup as group, createLayoutRow as row } from './layout';
import type { PanelDefinition } from './panel';
import { builtInWorkspaces } from './workspaces';

const show = vi.fn();
const hide = vi.fn();
const panels = new Map<string, PanelDefinition>();
for (const id of ['editor', 'files', 'markers', 'history', 'video', 'levels', 'selection']) {
  panels.set(id, {
    id,
    title: id,
    near: id === 'markers' ? ['history'] : undefined,
    closable: id !== 'editor',
    create: () => ({
      el: buildElement('div', buildElement('div', { style: { height: '2000px' } }, id)),
      show: () => show(id),
      hide: () => hide(id),
    }),
  });
}
const app = {
  panels,
  focusTarget: () => null,
  notify: vi.fn(),
  openMenu: (...args: Parameters<App['openMenu']>) => openPopupMenu(app, ...args),
} as unknown as App;

let dock: Dock;
beforeEach(() => {
  document.body.replaceChildren();
  const root = buildElement('main', { style: { width: '800px', height: '500px' } });
  document.body.append(root);
  dock = new Dock(app, root);
});

const element = (selector: string) => document.querySelector<HTMLElement>(selector)!;
const tabs = () => dock.groups.map((entry) => entry.tabs.join(' '));

test('a tab dropped at the edge of a group gets half its space, one dropped in the middle joins it', async () => {
  dock.setLayout(builtInWorkspaces.get('Default')!());
  const drop = { targetPosition: { x: 8, y: 40 } };
  await userEvent.dragAndDrop(element('#tab-history'), element('[data-panel=levels]'), drop);
  expect(dock.layout).toEqual(
    row(
      [
        column([group(['files']), group(['markers']), group(['video'])], [295, 457, 160]),
        column(
          [
            group(['editor']),
            row([group(['history']), group(['levels']), group(['selection'])], [550, 550, 365]),
          ],
          [5.6, 1],
        ),
      ],
      [427, 1473],
    ),
  );
  await userEvent.dragAndDrop(element('#tab-video'), element('#tab-files'));
  expect(tabs()[0]).toBe('files video');
  expect(element('.dock-drop-area')).toBeNull();
});

test('a splitter moves by pointer and keys, and keeps the minimum size of both neighbours', async () => {
  dock.setLayout(row([group(['files']), group(['editor']), group(['levels'])], [1, 2, 1]));
  const changed = vi.fn();
  dock.on('change', changed);
  const width = (id: string) => element(`[data-panel=${id}]`).getBoundingClientRect().width;
  const splitter = element('[role=separator]');
  const before = [width('files'), width('levels')];
  splitter.focus();
  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}{ArrowLeft}');
  expect(width('files')).toBeCloseTo(before[0] + 40, 0);
  await userEvent.dragAndDrop(splitter, element('[data-panel=files]'), { targetPosition: { x: 3, y: 9 } });
  expect(width('files')).toBeCloseTo(80, 0);
  expect(width('levels')).toBeCloseTo(before[1], 0);
  expect(changed).toHaveBeenCalledTimes(3);
  const { s: weights } = dock.layout as ReturnType<typeof row>;
  expect(weights[0] + weights[1]).toBeCloseTo(3);
});

test('on a Mac, Control with a press opens a menu, and drags neither tabs nor splitters', async () => {
  const platform = vi.spyOn(navigator, 'platform', 'get').mockReturnValue('MacIntel');
  const layout = row([group(['files', 'markers']), group(['editor'])], [1, 2]);
  dock.setLayout(structuredClone(layout));
  for (const selector of ['#tab-markers', '[role=separator]']) {
    await drag(element(selector), [3, 9], [203, 99], { ctrl: true });
  }
  platform.mockRestore();
  expect(dock.layout).toEqual(layout);
});

test('panels keep their scroll position while others open and close', async () => {
  dock.setLayout(row([group(['files', 'markers']), group(['history']), group(['levels'])]));
  element('[data-panel=files]').scrollTop = 300;
  element('[data-panel=levels]').scrollTop = 400;
  element('#tab-files').focus();
  await userEvent.keyboard('{ArrowLeft}');
  expect(document.activeElement).toBe(element('#tab-markers'));
  expect(dock.isVisible('files')).toBe(false);
  await userEvent.keyboard('{Home}');
  dock.closePanel('history');
  expect(element('[data-panel=files]').scrollTop).toBe(300);
  expect(element('[data-panel=levels]').scrollTop).toBe(400);
});

test('a panel opens next to related panels or in a group without the editor, and closes with its group', () => {
  dock.setLayout(row([group(['editor']), group(['files']), group(['history'])]));
  dock.openPanel('markers');
  dock.openPanel('levels');
  expect(tabs()).toEqual(['editor', 'files levels', 'history markers']);
  dock.closePanels(['markers', 'history']);
  dock.closePanel('levels');
  expect(dock.layout).toEqual(row([group(['editor']), group(['files'])]));
  expect(dock.instance('nonsense')).toBeNull();
});

test('a lazily loaded panel replaces its placeholder, and is loaded again after a failure', async () => {
  const editor = panels.get('editor')!;
  const late = { el: buildElement('div', 'late'), show: vi.fn(), focus: vi.fn() };
  const create = vi.fn(async () => late).mockRejectedValueOnce(new Error('Offline'));
  onTestFinished(() => void panels.delete('late'));
  panels.set('late', { ...editor, id: 'late', title: 'Late', closable: true, create });
  dock.setLayout(row([group(['editor']), group(['files'])]));
  dock.openPanel('late');
  expect(await dock.whenReady('late')).toBeNull();
  expect(app.notify).toHaveBeenCalledWith(expect.stringContaining('Late could not be loaded'), {
    error: true,
  });
  dock.openPanel('late');
  expect(await dock.whenReady('late')).toBe(late);
  expect([late.el.checkVisibility(), late.show.mock.calls.length]).toEqual([true, 1]);
  await expect.poll(() => late.focus).toHaveBeenCalled();
  expect(element('[data-panel=late]')).toBe(late.el);
});

test('a maximised group hides the others until one of their panels is opened', () => {
  dock.setLayout(row([group(['editor']), group(['files'])], [0.2, 0.1]));
  dock.toggleMaximize();
  expect(element('[data-panel=editor]').offsetWidth).toBe(800);
  expect(dock.isVisible('files')).toBe(false);
  expect(hide).toHaveBeenLastCalledWith('files');
  dock.openPanel('files');
  expect(dock.isVisible('files')).toBe(true);
  expect(element('[data-panel=files]').checkVisibility()).toBe(true);
  dock.toggleMaximize(dock.groupOf('files')!);
  dock.closePanel('files');
  expect(dock.maximized).toBeNull();
  dock.setLayout(group(['editor', 'files']));
  dock.toggleMaximize();
  dock.movePanel('files', dock.groups[0], 'right');
  expect(dock.isVisible('files')).toBe(true);
});

test('tabs that do not fit are in a menu', async () => {
  const all = [...panels.keys()];
  dock.setLayout(row([group(all), group([])]));
  element('main').style.width = '200px';
  const more = element('.panel-more-button');
  await expect.poll(() => more.checkVisibility()).toBe(true);
  await userEvent.click(more);
  await userEvent.keyboard('{End}{Enter}');
  expect(dock.isVisible('selection')).toBe(true);
  element('main').style.width = '800px';
  await expect.poll(() => more.checkVisibility()).toBe(false);
});

test('long panels do not shrink the others', () => {
  dock.setLayout(builtInWorkspaces.get('Film Editing')!());
  const [files, , , editor] = document.querySelectorAll('.panel-group');
  expect(editor.clientHeight).toBeGreaterThan(files.clientHeight);
});

test('a button that disables itself leaves the focus in its panel', async () => {
  const clear = buildElement('button', { type: 'button', onclick: () => (clear.disabled = true) }, 'Clear');
  dock.setLayout(row([group(['editor']), group(['files'])]));
  element('[data-panel=files]').append(clear);
  clear.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement?.id).toBe('tab-files');
});

test('a panel that is opened by a click is not focused, one opened by a key is', async () => {
  dock.setLayout(row([group(['editor']), group(['files'])]));
  const focus = vi.fn();
  dock.instances.get('files')!.focus = focus;
  const tab = element('#tab-files');
  await userEvent.click(tab);
  expect(document.activeElement).toBe(tab);
  await userEvent.click(element('[data-panel=editor]'));
  dock.openPanel('files');
  await expect.poll(() => document.activeElement).toBe(tab);
  expect(focus).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  expect(focus).toHaveBeenCalledOnce();
});
