import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { askSaveChanges, confirmDialog, promptText, showDialog } from './dialog';
import { buildElement } from './element';

const opener = buildElement('button', 'Open');
document.body.append(opener);
afterEach(() => userEvent.keyboard('{Escape}{Escape}'));

function button(label: string): HTMLElement {
  return [...document.querySelectorAll('button')].find(
    (element) => element.textContent === label || element.ariaLabel === label,
  )!;
}

test('dismissing a dialog resolves to null without a submit, and restores the focus', async () => {
  const onSubmit = vi.fn();
  const dismissals = [
    () => userEvent.keyboard('{Escape}'),
    () => button('Close').click(),
    () => userEvent.click(document.querySelector('.dialog-backdrop')!, { position: { x: 2, y: 2 } }),
  ];
  for (const dismiss of dismissals) {
    opener.focus();
    const answer = showDialog({ title: 'Question', body: buildElement('p', 'Text'), onSubmit });
    await dismiss();
    expect(await answer).toBeNull();
    expect(document.activeElement).toBe(opener);
  }
  expect(onSubmit).not.toHaveBeenCalled();
});

test('Enter saves a changed document but never confirms a deletion', async () => {
  const saving = askSaveChanges('<img src=x onerror=alert(1)>.wav');
  expect(document.querySelector('.dialog')!.textContent).toContain('"<img src=x onerror=alert(1)>.wav"');
  const dialog = page.getByRole('dialog', { name: 'Save changes?' });
  await expect.element(dialog).toHaveAccessibleDescription(/^Save changes to "/);
  await userEvent.keyboard('{Enter}');
  expect(await saving).toBe('save');

  const deleting = confirmDialog({ title: 'Delete', message: 'Delete it?', confirm: 'Delete', danger: true });
  expect(document.activeElement).toBe(button('Close'));
  document.querySelector<HTMLElement>('.dialog')!.focus();
  await userEvent.keyboard('{Enter}');
  button('Delete').click();
  expect(await deleting).toBe(true);
});

test('a prompt stays open until the text is valid, and typing replaces the initial text', async () => {
  const answer = promptText({
    title: 'Rename',
    label: 'Name:',
    value: 'Old',
    validate: (text) => (text.trim() ? null : 'Enter a name.'),
  });
  await userEvent.keyboard(' {Enter}');
  await expect.poll(() => document.querySelector('[role=alert]')!.textContent).toBe('Enter a name.');
  await userEvent.keyboard('New{Enter}');
  expect(await answer).toBe(' New');
});

test('Enter and Escape end an IME composition, but not the dialog', async () => {
  const answer = promptText({ title: 'Rename', label: 'Name:', value: 'Old' });
  // In Safari, the composition has ended by then, and only the key code shows it.
  for (const state of [{ isComposing: true }, { keyCode: 229 }]) {
    for (const key of ['Enter', 'Escape'])
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...state }));
  }
  await userEvent.keyboard('学校{Enter}');
  expect(await answer).toBe('学校');
});

test('on phones, a dialog opens the on-screen keyboard only if it has a single text field', async () => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList);
  const name = buildElement('input', { type: 'text' });
  showDialog({ title: 'Export', body: buildElement('p', name, buildElement('select')) });
  expect(document.activeElement).toBe(document.querySelector('.dialog'));
  await userEvent.keyboard('{Escape}');
  promptText({ title: 'Rename', label: 'Name:' });
  expect(document.activeElement).toBe(document.querySelector('.dialog input'));
  vi.restoreAllMocks();
});

test('only the topmost dialog gets the keys, and the focus is trapped in it', async () => {
  const lower = showDialog({ title: 'Lower', body: buildElement('input') });
  const field = document.activeElement;
  const upper = showDialog({ title: 'Upper', body: buildElement('textarea') });
  await userEvent.keyboard('one{Enter}two');
  expect((document.activeElement as HTMLTextAreaElement).value).toBe('one\ntwo');
  await userEvent.keyboard('{Tab}{Tab}');
  expect(document.activeElement!.ariaLabel).toBe('Close');
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(document.activeElement!.textContent).toBe('OK');
  await userEvent.keyboard('{Escape}');
  expect(await upper).toBeNull();
  expect(document.activeElement).toBe(field);
  await userEvent.keyboard('{Enter}');
  expect(await lower).toBe(true);
});

test.each([
  ['slider', false, true],
  ['tab', true, true],
  ['tab', false, undefined],
  ['spinbutton', false, undefined],
])('Enter confirms at a button that is a %s (chosen: %s): %s', async (role, chosen, expected) => {
  const body = buildElement('button', { type: 'button', role, ariaSelected: String(chosen) });
  let answer: unknown;
  void showDialog({ title: 'Settings', body }).then((value) => {
    answer = value;
  });
  body.focus();
  await userEvent.keyboard('{Enter}');
  expect(answer).toBe(expected);
  document.querySelector('.dialog-backdrop')?.remove();
});

test('further clicks during a submit are ignored, and a failed submit keeps the dialog open', async () => {
  const results = [Promise.reject(new Error('The disk is full')), Promise.resolve(true)];
  const onSubmit = vi.fn(() => results.shift());
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const answer = showDialog({ title: 'Export', body: buildElement('p'), onSubmit });
  button('OK').click();
  button('OK').click();
  await expect.poll(() => document.querySelector('.toast')!.textContent).toBe('The disk is full');
  expect(onSubmit).toHaveBeenCalledOnce();
  button('OK').click();
  expect(await answer).toBe(true);
});

test('a dialog that grows after a click keeps its top edge, if there is room below', async () => {
  const content = buildElement('button', 'More');
  content.onclick = () => {
    content.style.height = `${content.offsetHeight + 100}px`;
  };
  void showDialog({ title: 'Settings', body: content });
  const dialog = document.querySelector('.dialog')!;
  const { top, height } = dialog.getBoundingClientRect();
  expect(top).toBeCloseTo((innerHeight - height) / 2, 0);
  await userEvent.click(content);
  expect(dialog.getBoundingClientRect()).toMatchObject({ top, height: height + 100 });
  content.style.height = '2000px';
  expect(dialog.getBoundingClientRect()).toMatchObject({ top: 12, bottom: innerHeight - 12 });
});

test('a section that is expanded by a click stays under the pointer', async () => {
  const content = buildElement('div', { style: `height: ${innerHeight - 250}px` });
  const heading = buildElement('summary', 'Advanced');
  void showDialog({ title: 'Settings', body: buildElement('details', heading, content) });
  const { top } = heading.getBoundingClientRect();
  await userEvent.click(heading);
  expect(content.checkVisibility()).toBe(true);
  expect(heading.getBoundingClientRect().top).toBe(top);
});

test('on phones, a dialog leaves no space below a collapsed section, and a double tap only expands it', async () => {
  const { innerWidth: width, innerHeight: height } = window;
  await page.viewport(390, height);
  const onclick = vi.fn();
  const content = buildElement('div', { style: 'height: 200px', onclick });
  const heading = buildElement('summary', 'Advanced');
  void showDialog({ title: 'Settings', body: buildElement('details', heading, content) });
  const dialog = document.querySelector<HTMLElement>('.dialog')!;
  const collapsedHeight = dialog.offsetHeight;
  await userEvent.dblClick(heading);
  expect(dialog.offsetHeight).toBe(collapsedHeight + 200);
  expect(onclick).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  await page.viewport(width, height);
});
