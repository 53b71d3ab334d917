import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { AudioDocument } from '../../audio/audio-document';
import { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import { registerFiles } from '../registration';
import { evictableImports } from './imports';
import { listLocalFolder, readLocalStats } from './local-folders';
import { MediaFolders } from './media-folders';
import { MediaListing } from './media-listing';
import { MediaPreview } from './media-preview';
import { createMediaBrowserPane } from './panel';

const wav = (app: App, seconds: number) => app.files!.encodeWav([new Float32Array(8000 * seconds)], 8000);

let app: App;
let reading = 0;
let most = 0;
const read: string[] = [];

beforeEach(() => {
  document.body.replaceChildren();
  app = new App(new AudioEngine(), new Prefs(null));
  registerFiles(app);
  reading = most = read.length = 0;
  const file = wav(app, 3.5);
  const item = (path: string, facts = {}) => ({
    path,
    name: path.slice(path.lastIndexOf('/') + 1),
    ...facts,
  });
  const takes = Array.from({ length: 400 }, (_, i) =>
    item(`/me/Takes/Take ${i + 1}.wav`, { size: file.size }),
  );
  const folders: Record<string, object[]> = {
    '/me': [item('/me/Takes', { is_dir: true }), item('/me/Other', { is_dir: true })],
    '/me/Takes': takes.toReversed(),
    '/me/Other': [item('/me/Other/a.txt'), item('/me/Other/b.wav', { size: file.size })],
    '/Imports': ['a', 'b', 'c', 'd', 'e'].map((id) => item(`/Imports/${id}`, { is_dir: true })),
    '/Imports/a': [item('/Imports/a/saved.wav', { created: 1, modified: 5 })],
    '/Imports/b': [item('/Imports/b/open.wav', { created: 2, modified: 2 })],
    '/Imports/c': [item('/Imports/c/new.wav', { created: 4, modified: 4 })],
    '/Imports/d': [item('/Imports/d/old.wav', { created: 3, modified: 3 })],
    '/Imports/e': [item('/Imports/e/opening.wav', { created: Date.now(), modified: Date.now() })],
  };
  vi.stubGlobal('ombrix', {
    auth: { isSignedIn: () => true, getUser: async () => ({ username: 'me' }) },
    fs: {
      readdir: async (path: string) => folders[path],
      stat: async (path: string) => Promise.reject(new Error(path)),
      async read(path: string, { offset = 0, byte_count = file.size } = {}) {
        read.push(path);
        most = Math.max(most, ++reading);
        await new Promise((resolve) => setTimeout(resolve, 1));
        reading--;
        return file.slice(offset, offset + byte_count);
      },
    },
  });
});
afterEach(() => vi.unstubAllGlobals());

test('sorts files by number, and probes three at a time until another folder opens', async () => {
  const pane = createMediaBrowserPane(app);
  pane.el.style.height = '400px';
  document.body.append(pane.el);
  pane.show!();
  await expect.element(page.getByRole('row', { name: 'Takes' })).toBeVisible();
  await pane.navigate('/me/Takes');
  expect(new Set(read).size).toBe(300);
  expect(most).toBe(3);
  const [first, second] = page.getByRole('row', { name: /Take/ }).elements();
  expect(first.textContent).toBe('Take 1.wav0:03.500WAV 8 kHz 32-bit Mono109 KB');
  expect(second.textContent).toContain('Take 2.wav');
  await userEvent.fill(page.getByRole('searchbox'), '39');
  await expect.poll(() => page.getByRole('row', { name: /Take/ }).elements().length).toBe(14);

  const count = read.length;
  await pane.navigate('/me/Other');
  expect(page.getByRole('row', { name: /Take/ }).elements()).toEqual([]);
  expect(read.slice(count)).toEqual(['/me/Other/b.wav']);

  // Shown immediately, and not after all 300 files were probed.
  void pane.reveal('/me/Takes/Take 200.wav');
  await expect.element(page.getByRole('row', { name: /^Take 200/ })).toHaveAttribute('aria-selected', 'true');
});

test('shows names and durations in a narrow panel without horizontal scrolling', async () => {
  const pane = createMediaBrowserPane(app);
  Object.assign(pane.el.style, { width: '320px', height: '400px' });
  document.body.append(pane.el);
  pane.show!();
  await expect.element(page.getByRole('row', { name: 'Takes' })).toBeVisible();
  const duration = page.getByRole('columnheader', { name: 'Duration' }).element();
  const edge = pane.el.getBoundingClientRect().right;
  expect(duration.getBoundingClientRect().right).toBeLessThanOrEqual(edge);
});

test('truncates no name that fits', async () => {
  const name = 'Ep. #12 100%.wav';
  Object.assign(globalThis.ombrix!.fs, { readdir: async () => [{ path: `/me/${name}`, name }] });
  const pane = createMediaBrowserPane(app);
  Object.assign(pane.el.style, { width: '1000px', height: '400px' });
  document.body.append(pane.el);
  await pane.navigate('/me');
  const parts = [...page.getByRole('row', { name }).element().querySelectorAll('.long-name > span')];
  expect(parts.length).toBe(2);
  expect(parts.filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)).toEqual([]);
});

test('shows settings that were imported or changed in another window', async () => {
  const pane = createMediaBrowserPane(app);
  document.body.append(pane.el);
  await pane.navigate('/me/Other');
  app.prefs.replaceAll({ mediaAutoPlay: true, mediaAudioOnly: false });
  await expect.element(page.getByLabelText('Auto-play')).toBeChecked();
  await expect.element(page.getByRole('row', { name: 'a.txt' })).toBeVisible();
});

test('restores the selection after a search and when a folder is opened again', async () => {
  const folders = new MediaFolders(app);
  const list = new MediaListing(app, folders);
  folders.on('change', () => list.update());
  await folders.open('/me/Other');
  list.select(list.items[0]);
  list.search('take');
  expect(list.selectedFile).toBe(null);
  list.search('');
  expect(list.selectedFile!.name).toBe('b.wav');
  await folders.open('/me');
  expect(list.selected).toBe(null);
  await folders.open('/me/Other');
  expect(list.selectedFile!.name).toBe('b.wav');
});

test('a folder that is relisted while it loads reports that it cannot be read', async () => {
  const folders = new MediaFolders(app);
  Object.assign(globalThis.ombrix!.fs, { readdir: () => Promise.reject(new Error()) });
  let relisting: Promise<void> | undefined;
  folders.on('change', () => {
    relisting ??= folders.relist();
  });
  await folders.open('/me/Other');
  await relisting;
  expect([folders.loading, folders.error]).toEqual([false, 'This folder could not be read.']);
});

test('Space plays and Enter opens the focused row when nothing is selected', async () => {
  const pane = createMediaBrowserPane(app);
  pane.el.style.height = '400px';
  document.body.append(pane.el);
  await pane.navigate('/me');
  const rows = page.getByRole('grid', { name: 'Files' }).getByRole('row');
  (rows.nth(1).element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(rows.nth(1)).toHaveTextContent('b.wav');
  (rows.nth(1).element() as HTMLElement).focus();
  await userEvent.keyboard(' ');
  await expect.poll(() => pane.el.querySelector('.preview-name')!.textContent).toBe('b.wav');
});

test('Play starts the file that was selected during a pause', async () => {
  const pane = createMediaBrowserPane(app);
  pane.el.style.height = '400px';
  document.body.append(pane.el);
  await pane.navigate('/me/Takes');
  await page.getByRole('button', { name: 'Loop Preview' }).click();
  for (const name of ['Take 1.wav', 'Take 2.wav']) {
    await page.getByRole('row', { name }).first().click();
    await page.getByRole('button', { name: 'Play Preview' }).click();
    await expect.poll(() => pane.el.querySelector('.preview-name')!.textContent).toBe(name);
    await page.getByRole('button', { name: 'Pause Preview' }).click();
  }
});

test('frees the files of previews that were replaced before they started', async () => {
  const revoked = vi.spyOn(URL, 'revokeObjectURL');
  Object.assign(globalThis.ombrix!.fs, { getReadURL: async (path: string) => `blob:${path}` });
  const preview = new MediaPreview(app, new MediaFolders(app), () => null);
  const playing = preview.play({ name: 'a.wav', path: '/a.wav' });
  preview.stop();
  await playing;
  expect(revoked).toHaveBeenCalledWith('blob:/a.wav');
});

test('the context menu deletes a stored file and selects the next one, or reports the failure', async () => {
  const { fs } = globalThis.ombrix!;
  const list = fs.readdir;
  const deleted = new Set<string>();
  const remove = vi.fn(async (path: string) => deleted.add(path));
  remove.mockRejectedValueOnce(new DOMException('Internal error.', 'UnknownError'));
  Object.assign(fs, {
    delete: remove,
    readdir: async (path: string) => (await list(path)).filter((item) => !deleted.has(item.path)),
  });
  const notify = vi.spyOn(app, 'notify');
  const pane = createMediaBrowserPane(app);
  pane.el.style.height = '400px';
  document.body.append(pane.el);
  pane.show!();
  await pane.navigate('/me/Other');
  const row = page.getByRole('row', { name: 'b.wav' });
  for (const _ of ['fails', 'succeeds']) {
    await expect.element(row).toBeVisible();
    await row.click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Delete...' }).click();
  }
  await expect.poll(() => row.elements()).toEqual([]);
  expect(notify.mock.calls).toEqual([['This could not be deleted.', { error: true }]]);
  expect([...deleted]).toEqual(['/me/Other/b.wav']);

  await pane.navigate('/me/Takes');
  await page.getByRole('row', { name: 'Take 3.wav' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete...' }).click();
  await expect.poll(() => page.getByRole('row', { name: 'Take 3.wav' }).elements()).toEqual([]);
  await userEvent.keyboard('{ArrowDown}');
  await expect
    .element(page.getByRole('row', { name: 'Take 5.wav' }))
    .toHaveAttribute('aria-selected', 'true');
});

test('evicts the oldest imports, but none that are open, edited or new', async () => {
  const source = { type: 'ombrix', path: '/Imports/b/open.wav' } as const;
  app.addDocument(new AudioDocument({ name: 'open.wav', sampleRate: 8000, channels: [], source }));
  const paths = (await evictableImports(app)).map(({ path }) => path);
  expect(paths).toEqual(['/Imports/d/old.wav', '/Imports/c/new.wav']);
});

test('lists a local folder without sizes, and reads these on request', async () => {
  const handle = await (await navigator.storage.getDirectory()).getDirectoryHandle('Takes', { create: true });
  for (const name of ['.hidden', 'a.wav']) {
    const writer = await (await handle.getFileHandle(name, { create: true })).createWritable();
    await writer.write('12345');
    await writer.close();
  }
  await handle.getDirectoryHandle('Inner', { create: true });
  const items = await listLocalFolder([{ id: 'r', name: 'Takes', handle }], 'local:r');
  expect(items.map(({ path, size }) => [path, size]).sort()).toEqual([
    ['local:r/Inner', 0],
    ['local:r/a.wav', 0],
  ]);
  expect((await readLocalStats(items)).map(({ size }) => size).sort()).toEqual([0, 5]);
  await expect(listLocalFolder([], 'local:r')).rejects.toThrow('This folder is no longer available.');
});
