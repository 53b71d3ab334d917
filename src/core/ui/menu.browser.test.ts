import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import type { App } from '../app';
import { showDialog } from './dialog';
import { buildElement } from './element';
import { openContextMenu, openPopupMenu } from './menu';
import { createMenuBar } from './menu-bar';
import type { MenuEntry, MenuItem } from './menu-items';

const surface = buildElement('div', { tabindex: 0 });
document.body.append(surface);
const app = { focusTarget: () => surface } as unknown as App;
afterEach(() => userEvent.keyboard('{Escape}{Escape}{Escape}'));

const focused = () => document.activeElement?.querySelector('.menu-label')?.textContent;
const row = (label: string) =>
  [...document.querySelectorAll<HTMLElement>('.menu-row')].find((element) => element.textContent === label)!;
const action = (label: string, run = () => {}): MenuEntry & MenuItem => ({ type: 'cmd', label, run });

test('keys move along the enabled rows, into submenus and back', async () => {
  const run = vi.fn(() => document.activeElement);
  surface.focus();
  openPopupMenu(app, [
    action('Cut'),
    { type: 'cmd', label: 'Paste', enabled: false },
    { type: 'sep' },
    { type: 'sub', label: 'Export', items: [action('Mixdown', run), action('Session')] },
    action('Properties'),
  ]);
  const walk: [key: string, label: string][] = [
    ['{ArrowDown}', 'Export'],
    ['{End}', 'Properties'],
    ['{ArrowDown}', 'Cut'],
    ['{ArrowUp}', 'Properties'],
    ['e', 'Export'],
    ['z', 'Export'],
    ['{ArrowRight}', 'Mixdown'],
    ['{ArrowLeft}', 'Export'],
    ['{Enter}', 'Mixdown'],
    ['{Escape}', 'Export'],
    [' ', 'Mixdown'],
  ];
  for (const [key, label] of walk) {
    await userEvent.keyboard(key);
    expect(focused(), `after ${key}`).toBe(label);
  }
  await userEvent.keyboard('{Enter}');
  expect(document.querySelector('.menu')).toBeNull();
  expect(run).toHaveReturnedWith(surface);
});

test('a menu closes when the device is rotated, but not when the on-screen keyboard opens', async () => {
  const { innerWidth: width, innerHeight: height } = window;
  const menu = openPopupMenu(app, [action('Cut')]);
  await page.viewport(width, height / 2);
  expect(menu.el.isConnected).toBe(true);
  await page.viewport(height, width);
  await expect.poll(() => menu.el.isConnected).toBe(false);
  await page.viewport(width, height);
});

test('a menu stays inside the window, and its submenu opens where there is room', async () => {
  const items: MenuItem[] = [{ type: 'sub', label: 'More', items: [action('One')] }];
  const menu = openPopupMenu(app, items, { x: innerWidth - 10, y: innerHeight - 10 });
  const { right, bottom, left } = menu.el.getBoundingClientRect();
  expect([right, bottom]).toEqual([innerWidth - 4, innerHeight - 4]);
  await userEvent.hover(row('More'));
  expect(menu.child!.el.getBoundingClientRect().right).toBeCloseTo(left + 4, 0);
});

test.each([
  ['at the top', 'top: 10px', 15, false],
  ['in the menu bar', 'top: 10px', 60, true],
  ['at the bottom', 'bottom: 10px', 15, false],
  ['at the bottom, upwards', 'bottom: 10px', 15, false, true],
  ['in the middle', 'top: 50%', 15, false],
  ['in the middle, upwards', 'top: 50%; right: 10px', 15, false, true],
  ['as wide as the window', 'top: 50%; width: 100%', 15, true],
])('a menu never covers the button that opened it: %s', async (_, place, count, scrolls, above = false) => {
  const { innerWidth: width, innerHeight: height } = window;
  await page.viewport(600, 400);
  const anchor = buildElement('button', { style: `position: fixed; width: 20px; height: 20px; ${place}` });
  const bar = buildElement('div', { role: scrolls ? 'menubar' : null }, anchor);
  document.body.append(bar);
  const button = anchor.getBoundingClientRect();
  const items = Array.from({ length: count }, (_, i) => action(`${i}`));
  const y = above ? button.top - 2 : button.bottom + 2;
  const { el } = openPopupMenu(app, items, { x: button.left, y, above, anchor });
  const menu = el.getBoundingClientRect();
  const isBeside = menu.right <= button.left || menu.left >= button.right;
  expect(isBeside || menu.bottom <= button.top || menu.top >= button.bottom).toBe(true);
  expect([menu.top >= 4, menu.bottom <= 396, menu.right <= 596]).toEqual([true, true, true]);
  expect(el.scrollHeight > el.clientHeight).toBe(scrolls);
  bar.remove();
  await page.viewport(width, height);
});

test('a submenu that would cover its row opens only by a click', async () => {
  const { innerWidth: width, innerHeight: height } = window;
  await page.viewport(300, 600);
  const items: MenuItem[] = [{ type: 'sub', label: 'More', items: [action('One')] }, action('Two')];
  const menu = openPopupMenu(app, items);
  await userEvent.hover(row('Two'));
  await userEvent.hover(row('More'));
  expect([menu.child, focused()]).toEqual([null, 'More']);
  await userEvent.click(row('More'));
  expect(focused()).toBe('One');
  menu.close();
  await page.viewport(width, height);
});

test('the pointer can cross other rows towards a submenu, which closes when it moves down the menu', async () => {
  const menu = openPopupMenu(app, [
    { type: 'sub', label: 'More', items: [action('One')] },
    action('Two'),
    action('Three'),
  ]);
  const move = (label: string, movementX: number, movementY: number) =>
    row(label).dispatchEvent(new PointerEvent('pointermove', { bubbles: true, movementX, movementY }));
  move('More', 0, 0);
  move('Two', 5, 4);
  expect(menu.child).not.toBeNull();
  move('Three', 1, 4);
  expect(menu.child).toBeNull();
  expect(focused()).toBe('Three');
});

test('a click outside closes the menu, and so does a second click on its button', async () => {
  const onClose = vi.fn();
  const anchor = buildElement(
    'button',
    { onclick: () => openPopupMenu(app, [action('Cut')], { y: 200, anchor, onClose }) },
    'Menu',
  );
  document.body.append(anchor);
  await userEvent.click(anchor);
  await userEvent.click(anchor);
  expect(onClose).toHaveBeenLastCalledWith('toggle');
  await userEvent.click(anchor);
  await userEvent.click(document.body, { position: { x: 300, y: 300 } });
  expect(onClose).toHaveBeenLastCalledWith('outside');
  expect(document.querySelector('.menu')).toBeNull();
  anchor.remove();
});

test('Escape in a menu over a dialog closes the menu alone', async () => {
  const answer = showDialog({ title: 'Effect', body: buildElement('input') });
  openPopupMenu(app, [action('Preset')]);
  await userEvent.keyboard('{Escape}');
  expect(document.querySelector('.dialog')!.contains(document.activeElement)).toBe(true);
  await userEvent.keyboard('{Escape}');
  expect(await answer).toBeNull();
});

test('a context menu without enabled items does not open', () => {
  expect(openContextMenu(app, [{ label: 'Paste', run() {}, enabled: false }, '-'], 0, 0)).toBeNull();
});

test('the menu bar opens one menu after another by keys and by pointer', async () => {
  const menus = ['File', 'Edit', 'View'].map((label) => ({ label, submenu: [action(`${label} 1`)] }));
  const bar = createMenuBar(app, menus);
  document.body.append(bar);
  const buttons = bar.querySelectorAll('button');
  buttons[0].focus();
  await userEvent.keyboard('{ArrowRight}{ArrowDown}');
  expect(focused()).toBe('Edit 1');
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}');
  expect(focused()).toBe('View 1');
  await userEvent.hover(buttons[0]);
  expect(document.querySelectorAll('.menu')).toHaveLength(1);
  expect(document.querySelector('.menu')!.textContent).toBe('File 1');
  await userEvent.keyboard('{Escape}');
  expect(document.activeElement).toBe(buttons[0]);
  await userEvent.keyboard('{Enter}{Enter}');
  expect(document.activeElement).toBe(surface);
  bar.remove();
});
