/*
 * Drives the Markers panel in a real browser, through double clicks, keys and menus, and checks
 * the document, the undo history, the focus and the selection afterwards. Each test starts with a
 * new app and a file of 480,000 frames that holds a point, a named range and an unnamed range.
 * Rows are found by the name they show, so after a rename a test has to use the new name. Edits
 * reach the document at once, but the table may be drawn later, which is why some checks of cells
 * poll.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { createMarker } from '../core/documents/markers';
import { selectedMarkerIds } from '../timeline/marker-selection';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import type { WaveformView } from '../waveform/view/waveform-view';
import { createAppWithPanels, nextFrame } from './test-panels';

let app: App;
let file: AudioDocument;
const point = createMarker({ start: 24_000, name: 'Intro' });
const range = createMarker({ start: 48_000, duration: 96_000, name: 'Verse' });
/**
 * Without a name, its row shows "Untitled", which the tests use to find it.
 */
const last = createMarker({ start: 200_000, duration: 10 });

beforeEach(async () => {
  app = await createAppWithPanels('editor', 'markers');
  file = openAudio(app, [createChannel(480_000, () => 0)], { markers: [point, range, last] });
  // Waits until the rows are drawn, since the helpers fail on cells that don't exist yet.
  await expect.poll(rowNames).toEqual(['Intro', 'Verse', 'Untitled']);
});

const grid = page.getByRole('grid', { name: 'Markers' });
const rowOf = (name: string) => grid.getByRole('row', { name });
const cell = (name: string, column: string) =>
  rowOf(name).element().querySelector<HTMLElement>(`[data-column=${column}]`)!;
const rowNames = () =>
  [...document.querySelectorAll('[data-panel=markers] td[data-column=name]')].map((td) => td.textContent);
/**
 * Reads the document and not the table, so the result doesn't depend on a redraw.
 */
const markerNamed = (name: string) => file.state.markers.find((marker) => marker.name === name)!;

/**
 * The text is expected to replace the old one. Keys such as {Enter} in it end the typing.
 */
async function type(name: string, column: string, text: string) {
  await userEvent.dblClick(cell(name, column));
  await userEvent.keyboard(text);
}

test('a time typed into a cell moves the marker within the file, and other texts are rejected', async () => {
  // 9.5 s is frame 456,000 at 48 kHz, but the range lasts 2 s in a file of 10 s, so it can't start
  // later than 8 s, which is frame 384,000.
  await type('Verse', 'start', '0:09.500{Enter}');
  expect(markerNamed('Verse')).toMatchObject({ start: 384_000, duration: 96_000 });
  expect(file.history.undoLabel).toBe('Edit Marker');
  await expect.poll(() => cell('Verse', 'end').textContent).toBe('0:10.000');
  expect(document.activeElement).toBe(rowOf('Verse').element());
  // Each applied edit creates a new state, so finding the same object at the end proves that none
  // of the three attempts changed anything: an invalid time, a name cancelled with Escape, and the
  // end of a point, which has no text to edit.
  const { state } = file;
  await type('Verse', 'start', 'abc{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a time in the current time format.');
  await type('Verse', 'name', 'Chorus{Escape}');
  await type('Intro', 'end', '0:05{Enter}');
  expect(file.state).toBe(state);
});

test('Tab goes through the fields of a marker to the select of its type, and updates the times', async () => {
  // The second {Tab} in a row leaves the end untouched. The start moves the range to 3 s, and the
  // duration of 1.5 s then puts the end at 4.5 s.
  await type('Verse', 'name', 'Chorus{Tab}0:03{Tab}{Tab}0:01.500{Tab}');
  expect(document.activeElement).toBe(page.getByRole('combobox', { name: 'Type of Chorus' }).element());
  const times = ['start', 'end', 'duration'].map((column) => cell('Chorus', column).textContent);
  expect(times).toEqual(['0:03.000', '0:04.500', '0:01.500']);
  // The end and duration of a point are empty, so Tab skips from the start straight to the type.
  await type('Intro', 'name', '{Tab}0:00.250{Tab}');
  expect(document.activeElement).toBe(page.getByRole('combobox', { name: 'Type of Intro' }).element());
});

test('the columns stay in place when a row gets the focus', async () => {
  // The row called "Name" is the one with the column headers.
  const places = () => [...rowOf('Name').element().children].map((head) => head.getBoundingClientRect().x);
  await userEvent.click(cell('Intro', 'name'));
  const before = places();
  await userEvent.keyboard('{ArrowDown}');
  expect(document.activeElement!.matches(':focus-visible')).toBe(true);
  expect(places()).toEqual(before);
});

test('an untouched time keeps its exact frame', async () => {
  app.prefs.set('timeFormat', 'smpte30');
  // At 30 frames per second, a frame lasts 1,600 samples, so 48,500 lies between two of them. The
  // cell can only show a rounded time, and parsing that text again would move the marker.
  file.apply('Move', { ...file.state, markers: [{ ...range, start: 48_500 }] });
  await nextFrame();
  const { state } = file;
  await type('Verse', 'start', '{Enter}');
  expect(file.state).toBe(state);
});

test('typing a name continues while a recording changes the markers, and renames the right one', async () => {
  await type('Verse', 'name', 'Cho');
  for (let i = 0; i < 3; i++) {
    // Replaces every marker with a copy that has the same id, so that code which compares marker
    // objects no longer finds the edited one.
    file.history.amend({ ...file.state, markers: file.state.markers.map((marker) => ({ ...marker })) });
    await nextFrame();
  }
  await userEvent.keyboard('rus');
  // The click ends the typing, which must commit the name, and it must still select the clicked
  // row.
  await userEvent.click(cell('Intro', 'name'));
  expect(markerNamed('Chorus').start).toBe(48_000);
  await expect.poll(rowNames).toEqual(['Intro', 'Chorus', 'Untitled']);
  expect(selectedMarkerIds(app)).toEqual([point.id]);
});

test('typing a name continues after a shortcut such as Save, which commits the text so far', async () => {
  await type('Verse', 'name', 'Second');
  const field = document.activeElement as HTMLInputElement;
  // Losing the focus commits the text so far. The field has to stay usable, so that the rest is
  // added to "Second" after the focus returns.
  field.blur();
  expect(markerNamed('Second').start).toBe(range.start);
  field.focus();
  await nextFrame();
  await userEvent.keyboard(' take{Enter}');
  expect(markerNamed('Second take').start).toBe(range.start);
});

test('the selection is shared with the waveform view', async () => {
  const view = app.currentView as WaveformView;
  await userEvent.click(cell('Verse', 'name'));
  expect(file.selection).toMatchObject({ start: 48_000, end: 144_000 });
  expect([...view.selectedMarkers]).toEqual([range.id]);
  // Shift extends the selection from Verse to the clicked row. Control below takes a single row
  // out again.
  await userEvent.click(cell('Untitled', 'name'), { modifiers: ['Shift'] });
  expect([...view.selectedMarkers]).toEqual([range.id, last.id]);
  await userEvent.click(cell('Verse', 'name'), { modifiers: ['Control'] });
  expect([...view.selectedMarkers]).toEqual([last.id]);
  // Now the other way round: a marker selected in the view has to show up in the table.
  view.selectMarker(point.id);
  await expect.poll(() => rowOf('Intro').element().ariaSelected).toBe('true');
  await userEvent.click(page.getByRole('button', { name: 'Delete Selected Markers' }));
  expect(file.state.markers).toEqual([range, last]);
});

test('types are chosen in the table and filtered by the menu', async () => {
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Type of Verse' }), 'CD Track');
  expect(markerNamed('Verse').type).toBe('cd');
  const filter = page.getByRole('button', { name: 'Filter by type' });
  const choose = async (name: string) => {
    await userEvent.click(filter);
    await userEvent.click(page.getByRole('menuitemcheckbox', { name }));
  };
  // Choosing a checked type hides it. Verse is the only marker that is not a cue by now.
  await choose('Cue');
  expect([rowNames(), filter.element().ariaPressed]).toEqual([['Verse'], 'true']);
  await choose('CD Track');
  await expect.element(grid).toHaveTextContent('No matching markers');
  // With both types shown again, the filter covers all types and counts as off, so the button is
  // no longer pressed.
  await choose('CD Track');
  await choose('Cue');
  expect([rowNames().length, filter.element().ariaPressed]).toEqual([3, 'false']);
});

test('ranges are sent to Batch Process with the names of the file and the marker', async () => {
  // Stands in for the real panel and records what it is given.
  const add = vi.fn();
  app.registerPanel({
    id: 'batch',
    title: 'Batch Process',
    create: () => ({ el: document.createElement('div'), api: { add } }),
  });
  file.rename('Mix.final');
  const button = page.getByRole('button', { name: 'Send Ranges to Batch Process' });
  // A selected point has no audio to send. An empty selection, as set below, stands for all
  // ranges.
  await userEvent.click(cell('Intro', 'name'));
  await expect.element(button).toBeDisabled();
  app.emit('marker-selection', file, new Set());
  await expect.element(button).toBeEnabled();
  await userEvent.click(button);
  // The extension of the file name is dropped. The unnamed range is called "Range 2" although it
  // is the third marker, and the point is left out.
  expect(add.mock.lastCall![0]).toMatchObject([
    { type: 'range', doc: file, start: 48_000, end: 144_000, name: 'Mix Verse' },
    { start: 200_000, end: 200_010, name: 'Mix Range 2' },
  ]);
});
