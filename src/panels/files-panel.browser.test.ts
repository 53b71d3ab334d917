import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { App } from '../core/app';
import { createMarker } from '../core/documents/markers';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import { createAppWithPanels } from './test-panels';

let app: App;
const grid = page.getByRole('grid', { name: 'Open files' });
const row = (name: string) => grid.getByRole('row', { name });
const names = () =>
  [...document.querySelectorAll('[data-panel=files] tbody tr')].flatMap(
    (tr) => tr.querySelector('td')?.textContent ?? [],
  );

beforeEach(async () => {
  app = await createAppWithPanels('files');
});

function open(name: string, markers = [createMarker({ start: 0 })].slice(1)) {
  return openAudio(app, [createChannel(48_000, () => 0)], { name, markers });
}

test('a click on a row activates its file and, with Auto-play, plays it once', async () => {
  const play = vi.spyOn(app, 'play').mockResolvedValue();
  const [a] = [open('a.wav'), open('b.wav')];
  app.prefs.set('filesAutoPlay', true);
  await userEvent.click(row('a.wav'));
  await userEvent.click(row('a.wav'));
  expect([app.active, play.mock.calls]).toEqual([a, [[{ from: 0 }]]]);
  await userEvent.keyboard('{ArrowDown}');
  expect(document.activeElement).toBe(row('b.wav').element());
  await userEvent.keyboard('{Delete}');
  await expect.poll(names).toEqual(['a.wav']);
});

test('truncated names show their end, so that similar ones differ', async () => {
  for (const end of ['Left', 'Right']) open(`Interview with Anna Bergmann in Hamburg ${end}`);
  await expect.element(row('Hamburg Right')).toBeVisible();
  const cell = row('Hamburg Right').element().querySelector('td')!;
  const [beginning, end] = [...cell.querySelectorAll('.long-name > span')].map((part) => {
    const text = document.createRange();
    text.selectNodeContents(part);
    return { room: part.getBoundingClientRect(), text: text.getBoundingClientRect() };
  });
  expect(beginning.text.width).toBeGreaterThan(beginning.room.width + 10);
  expect(end.text.width).toBeCloseTo(end.room.width, 2);
  expect(end.room.right).toBeLessThan(cell.getBoundingClientRect().right);
});

test('track numbers stay legible in narrow panels', async () => {
  open('07 Kyrie eleison.wav');
  document.querySelector<HTMLElement>('.files-panel')!.style.width = '180px';
  await expect.element(row('07 Kyrie')).toBeVisible();
  const beginning = row('07 Kyrie').element().querySelector('.long-name > span')!;
  const number = document.createRange();
  number.setStart(beginning.firstChild!, 0);
  number.setEnd(beginning.firstChild!, 2);
  // The ellipsis is about as wide as a digit and a half.
  expect(beginning.clientWidth).toBeGreaterThan(1.75 * number.getBoundingClientRect().width);
});

test('a short name behind a track number is not truncated if it fits', async () => {
  open('1 Sanctus.wav');
  document.querySelector<HTMLElement>('.files-panel')!.style.width = '220px';
  await expect.element(row('1 Sanctus.wav')).toBeVisible();
  const parts = [...row('1 Sanctus.wav').element().querySelectorAll('.long-name > span')];
  expect(parts.filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)).toEqual([]);
});

test('files expand to their markers, and a click on one goes there', async () => {
  const range = createMarker({ start: 9_000, duration: 900, name: 'Verse' });
  const file = open('a.wav', [createMarker({ start: 0 }), range]);
  open('b.wav');
  file.setView(0, 3_000);
  await userEvent.click(row('a.wav').element().querySelector('.fold-arrow')!);
  expect(names()).toEqual(['a.wav', 'Marker', 'Verse', 'b.wav']);
  app.prefs.set('filesHiddenColumns', ['status', 'duration', 'rate', 'channels', 'bits', 'format', 'name']);
  await expect.poll(() => row('Verse').element().textContent).toBe('Verse0:00.188 – 0:00.206');
  await userEvent.click(row('Verse'));
  expect([app.active, file.selection, file.cursor, file.view]).toMatchObject([
    file,
    { start: 9_000, end: 9_900 },
    9_000,
    { start: 8_000, end: 11_000 },
  ]);
});

test('rows are updated in place, so that a press on one is not lost', async () => {
  const file = open('a.wav');
  open('b.wav');
  await expect.poll(() => names().length).toBe(2);
  const cell = row('a.wav').element().querySelector('td')!;
  file.rename('renamed.wav');
  await expect.poll(names).toContain('renamed.wav');
  expect(cell.isConnected).toBe(true);
});

test('a dragged row carries its document', async () => {
  const file = open('a.wav');
  await expect.element(row('a.wav')).toBeVisible();
  const dataTransfer = new DataTransfer();
  row('a.wav')
    .element()
    .dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer }));
  expect(dataTransfer.getData('application/x-quavelle-file')).toBe(file.id);
});

test('revealed files are scrolled into view, even if the search hides them', async () => {
  const files = Array.from({ length: 60 }, (_, i) => open(`${i}.wav`));
  await userEvent.fill(page.getByRole('searchbox', { name: 'Search files' }), 'x');
  expect(names()).toEqual(['No matching files']);
  app.emit('reveal-files', [files[55].id]);
  const revealed = document.querySelector('.is-revealed')!;
  expect(revealed.textContent).toContain('55.wav');
  const { bottom } = grid.element().parentElement!.getBoundingClientRect();
  expect(revealed.getBoundingClientRect().bottom).toBeLessThanOrEqual(bottom);
  app.activate(files[0]);
  await expect.poll(() => document.querySelector('.is-revealed')).toBeNull();
});

test('columns sort in both directions, and the menu restores the order of opening', async () => {
  for (const name of ['A', 'B', 'C']) open(name);
  const header = page.getByRole('button', { name: 'Channels' });
  await userEvent.click(header);
  await expect.poll(names).toEqual(['A', 'B', 'C']);
  await userEvent.click(header);
  await expect.poll(names).toEqual(['C', 'B', 'A']);
  await userEvent.click(page.getByRole('button', { name: 'Files panel menu' }));
  await userEvent.click(page.getByRole('menuitem', { name: 'Sort by Open Order' }));
  await expect.poll(names).toEqual(['A', 'B', 'C']);
});

test('the active file of many is visible and reached by Tab', async () => {
  const files = Array.from({ length: 60 }, (_, i) => open(`${i}.wav`));
  const inTabOrder = () => grid.element().querySelector('tbody [tabindex="0"] td')?.textContent;
  await expect.poll(inTabOrder).toBe('59.wav');
  app.activate(files[5]);
  await expect.poll(inTabOrder).toBe('5.wav');
});
