import { beforeEach, expect, test, vi } from 'vitest';
import { resultOf } from '../core/record-store';
import { changeStore, Database, readStore } from './database';
import { FileStore } from './file-store';
import { KeyStore } from './key-store';
import { removeAbandoned } from './staged-data';

let database: Database;
let files: FileStore;
let keys: KeyStore;

beforeEach(() => {
  database = new Database(`test-${crypto.randomUUID()}`);
  files = new FileStore(database, async (_, name) => {
    if (name === 'refused.wav') throw new Error('refused');
  });
  keys = new KeyStore(database);
});

const textOf = async (path: string) => (await files.read(path)).text();
const listPaths = async (path?: string) => (await files.readdir(path)).map(String);

test('writing a file creates its folders, and a folder lists only its direct children', async () => {
  await files.write('a/b/c.wav', 'sound');
  await files.write('/ab.wav', 'other');
  expect([await listPaths(), await listPaths('/a'), await listPaths('/a/b')]).toEqual([
    ['/a', '/ab.wav'],
    ['/a/b'],
    ['/a/b/c.wav'],
  ]);
  const [file] = await files.readdir('/a/b');
  expect(await (await file.read!()).text()).toBe('sound');
  expect(await (await files.read(file, { offset: 1, byte_count: 3 })).text()).toBe('oun');
  expect(await (await files.read(file, { offset: 3 })).text()).toBe('nd');
  await expect(files.read('/a')).rejects.toMatchObject({ code: 'subject_does_not_exist' });
});

test('the page is notified when the browser has cleared its files, and can write new ones', async () => {
  const cleared = vi.fn();
  database.onCleared = cleared;
  await files.write('/a.txt', 'old');
  for (const isCleared of [false, true]) {
    const { name } = await database.ready;
    (await database.ready).close();
    if (isCleared) await resultOf(indexedDB.deleteDatabase(name));
    await files.write('/b.txt', 'new');
    expect(cleared).toHaveBeenCalledTimes(Number(isCleared));
  }
  expect(await textOf('/b.txt')).toBe('new');
});

test('files can be written and read after the browser has closed the database', async () => {
  await files.write('/x.wav', 'a');
  (await database.ready).close();
  expect(await Promise.all([files.write('/y.wav', 'b'), textOf('/x.wav')])).toEqual([expect.anything(), 'a']);
  // Opening it can fail at first.
  database.ready = Promise.reject(new DOMException('lost', 'UnknownError'));
  expect(await textOf('/y.wav')).toBe('b');
});

test('a file keeps its uid when it is overwritten, and every write increases its version', async () => {
  const [first, second] = [await files.write('/x.wav', 'a'), await files.write('/x.wav', 'b')];
  expect([second.uid, second.created]).toEqual([first.uid, first.created]);
  expect(Number(second.modified)).toBeGreaterThan(Number(first.modified));
});

test('the new data of a file is stored in an earlier transaction than the old data is deleted', async () => {
  await files.write('/x.wav', 'old');
  const put = vi.spyOn(IDBObjectStore.prototype, 'put');
  await files.write('/x.wav', 'new');
  const { calls, contexts } = put.mock;
  put.mockRestore();
  const transactionOf = (isIt: (value: { path?: string }) => unknown) =>
    (contexts[calls.findIndex(([value]) => isIt(value))] as IDBObjectStore).transaction;
  expect(transactionOf((value) => value instanceof Blob)).not.toBe(transactionOf(({ path }) => path));
});

test('concurrent writes get different names', async () => {
  const written = await Promise.all(
    ['1', '2', '3'].map((text) => files.write('/take.wav', text, { dedupeName: true, overwrite: false })),
  );
  expect(written.map(String)).toEqual(['/take.wav', '/take (1).wav', '/take (2).wav']);
  expect(await Promise.all(written.map(({ path }) => textOf(path)))).toEqual(['1', '2', '3']);
});

test('a rejected write keeps the existing file', async () => {
  await files.write('/AndroidExport/old.wav', 'kept');
  await expect(files.write('/AndroidExport/old.wav', 'new', { overwrite: false })).rejects.toMatchObject({
    code: 'subject_already_exists',
  });
  await expect(files.write('/AndroidExport', 'new')).rejects.toThrow('This is a folder');
  await expect(files.write('/AndroidExport/refused.wav', 'new')).rejects.toThrow('refused');
  expect([await listPaths('/AndroidExport'), await textOf('/AndroidExport/old.wav')]).toEqual([
    ['/AndroidExport/old.wav'],
    'kept',
  ]);
});

test('staged data belongs to the file that claims it, and is deleted if none does', async () => {
  const storedData = async () => {
    const keys = await readStore(database, 'files', (store) => store.getAllKeys());
    return keys.filter((key) => /^(staged|waiting)-/.test(String(key))).length;
  };
  const stage = (text: string) => files.stage(new Blob([text]));
  await files.writeAll([{ path: '/a/x.wav', data: await stage('old') }]);
  await files.writeAll([{ path: '/a/x.wav', data: await stage('new') }]);
  await files.rename('/a', 'b');
  expect([await textOf('/b/x.wav'), await storedData()]).toEqual(['new', 1]);

  const coming = await stage('coming');
  await changeStore(database, 'files', async (store) => {
    for (const key of ['staged-gone/1', 'waiting-gone/1']) store.put(new Blob(['of a page that ended']), key);
  });
  await removeAbandoned(database);
  expect([await textOf('/b/x.wav'), await (await coming.read()).text()]).toEqual(['new', 'coming']);
  await coming.discard();
  expect(await storedData()).toBe(1);
  await expect(files.write('/b/x.wav', coming)).rejects.toThrow();
  expect(await textOf('/b/x.wav')).toBe('new');
  await files.discard('/b');
  expect(await storedData()).toBe(0);
});

test('a transaction that the browser aborts does not count as cancelled by the user', async () => {
  const writing = changeStore(database, 'files', async (store) => {
    const { transaction } = store;
    const asked = store.get('/');
    Object.defineProperty(transaction, 'error', { value: new DOMException('', 'AbortError') });
    transaction.abort();
    return resultOf(asked);
  });
  await expect(writing).rejects.not.toMatchObject({ name: 'AbortError' });
});

test('a folder moves with its contents, and never replaces another one', async () => {
  await files.write('/a/b/c.wav', 'sound');
  await files.write('/ab/d.wav', 'other');
  await expect(files.rename('/a', 'ab')).rejects.toThrow('There is a file of that name');
  expect(String(await files.rename('/a', 'new'))).toBe('/new');
  expect([await textOf('/new/b/c.wav'), await listPaths()]).toEqual(['sound', ['/ab', '/new']]);
  await expect(files.rename('/a', 'b')).rejects.toThrow('File not found');
});

test('deleting asks once, and keeps paths that only begin with the same name', async () => {
  for (const path of ['/a/c.wav', '/ab/d.wav', '/b.wav']) await files.write(path, 'sound');
  const confirm = vi.spyOn(window, 'confirm').mockReturnValue(false);
  await expect(files.delete('/a', '/b.wav')).rejects.toMatchObject({ name: 'AbortError' });
  expect([await textOf('/a/c.wav'), await textOf('/b.wav')]).toEqual(['sound', 'sound']);
  confirm.mockReset().mockReturnValue(true);
  await files.delete('/a', '/b.wav');
  expect(confirm).toHaveBeenCalledOnce();
  expect([await listPaths(), await listPaths('/a')]).toEqual([['/ab'], []]);
});

test('small values can be stored, listed by prefix, and incremented', async () => {
  expect(await keys.get('take.count')).toBeNull();
  await Promise.all([keys.add('take.count'), keys.add('take.count', 4), keys.set('take.name', { a: 1 })]);
  await keys.set('other', 1);
  expect(await keys.list('take*')).toEqual([
    { key: 'take.count', value: 5 },
    { key: 'take.name', value: { a: 1 } },
  ]);
  await keys.del('take.count');
  expect((await keys.list()).map(({ key }) => key)).toEqual(['other', 'take.name']);
});
