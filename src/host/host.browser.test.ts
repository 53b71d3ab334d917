import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { listenForHostPort } from './host-port';
import { installLocalSdk } from './local-sdk';

interface Request {
  id: string;
  action: string;
  name?: string;
  mime?: string;
  size?: number;
  token?: string;
  data?: string;
}

/** The host's end of the port. It confirms every request, unless `replies` has a function for its action. */
let host: MessagePort;
let requests: Request[];
let replies: Record<string, (request: Request) => object | null>;
const { createObjectURL, revokeObjectURL } = URL;
const { click } = HTMLAnchorElement.prototype;

function sendPort(page: EventTarget, port: MessagePort, init: MessageEventInit = {}): void {
  page.dispatchEvent(
    new MessageEvent('message', { data: 'OMBRIX_QUAVELLE_LOCAL_PORT', ports: [port], ...init }),
  );
}

beforeAll(() => {
  globalThis.FabrinHost = listenForHostPort(window);
  installLocalSdk();
  const { port1, port2 } = new MessageChannel();
  sendPort(window, port1);
  host = port2;
});

beforeEach(() => {
  requests = [];
  replies = {};
  host.onmessage = ({ data }) => {
    const request: Request = JSON.parse(data);
    requests.push(request);
    const reply = replies[request.action]?.(request) ?? { ok: true };
    host.postMessage(JSON.stringify({ id: request.id, ...reply }));
  };
});

afterAll(() => {
  globalThis.FabrinHost = undefined;
  Object.assign(URL, { createObjectURL, revokeObjectURL });
  HTMLAnchorElement.prototype.click = click;
});

const exportBlob = (size: number, name = 'mix.wav') =>
  globalThis.__fabrinSDK!.exportBlob(new Blob([new Uint8Array(size).fill(7)], { type: 'audio/wav' }), name);

test('messages are queued until the host transfers its port, and ports of other pages are ignored', async () => {
  const page = Object.assign(new EventTarget(), { origin: 'http://localhost' }) as Window;
  const hostPort = listenForHostPort(page);
  const texts = Array.from({ length: 32 }, (_, number) => `${number}`);
  for (const text of texts) hostPort.postMessage(text);
  expect(() => hostPort.postMessage('one too many')).toThrow('Android cannot be reached');
  expect(() => hostPort.postMessage('x'.repeat(100_001))).toThrow('Invalid request');

  const [foreign, first, second] = [new MessageChannel(), new MessageChannel(), new MessageChannel()];
  sendPort(page, foreign.port1, { origin: 'https://elsewhere.example' });
  sendPort(page, foreign.port1, { source: window });
  sendPort(page, first.port1);
  sendPort(page, second.port1);
  const received: string[] = [];
  first.port2.onmessage = ({ data }) => received.push(data);
  await expect.poll(() => received).toEqual(texts);
});

test.each([
  [0, []],
  [65_536, [65_536]],
  [65_537, [65_536, 1]],
])('an export of %i bytes is sent in chunks of %j', async (size, pieces) => {
  replies.exportFinish = () => ({ ok: true, result: 'stored' });
  expect(await exportBlob(size)).toBe('stored');
  const [start, ...rest] = requests;
  expect(start).toMatchObject({ action: 'exportStart', name: 'mix.wav', mime: 'audio/wav', size });
  expect(new Set(requests.map(({ token }) => token)).size).toBe(1);
  expect(rest.at(-1)!.action).toBe('exportFinish');
  expect(rest.slice(0, -1).map(({ data }) => atob(data!))).toEqual(
    pieces.map((length) => '\x07'.repeat(length)),
  );
});

test('an export that fails is aborted, and reports the error of the host', async () => {
  replies.exportChunk = () => ({ ok: requests.length < 3, error: 'disk full' });
  await expect(exportBlob(200_000)).rejects.toThrow('disk full');
  await expect
    .poll(() => requests.map(({ action }) => action))
    .toEqual(['exportStart', 'exportChunk', 'exportChunk', 'exportAbort']);
  requests = [];
  replies.exportStart = () => ({ ok: false });
  await expect(exportBlob(1)).rejects.toThrow('The operation has failed');
  expect(requests).toHaveLength(1);
});

test('an export can be cancelled while the host does not respond', async () => {
  const cancelling = new AbortController();
  host.onmessage = ({ data }) => requests.push(JSON.parse(data));
  const exported = globalThis.__fabrinSDK!.exportBlob('x', 'mix.wav', cancelling);
  await expect.poll(() => requests.map(({ action }) => action)).toEqual(['exportStart']);
  cancelling.abort(new Error('Cancelled'));
  await expect(exported).rejects.toThrow('Cancelled');
  await expect.poll(() => requests.at(-1)!.action).toBe('exportAbort');
  requests = [];
  // The user may have cancelled before the data was read.
  await expect(globalThis.__fabrinSDK!.exportBlob('x', 'mix.wav', cancelling)).rejects.toThrow('Cancelled');
  expect(requests).toEqual([]);
});

test('download links are exported to the host, even if their URL is revoked at once', async () => {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob(['a']));
  link.download = 'list.csv';
  link.click();
  URL.revokeObjectURL(link.href);
  await expect.poll(() => requests.at(-1)?.action).toBe('exportFinish');
  expect(requests[0]).toMatchObject({ action: 'exportStart', name: 'list.csv', size: 1 });

  const alert = vi.spyOn(window, 'alert').mockReturnValue();
  replies.exportStart = () => ({ ok: false, error: 'no room' });
  link.href = URL.createObjectURL(new Blob(['a']));
  const label = link.appendChild(document.createElement('b'));
  document.body.append(link);
  label.click();
  await expect.poll(() => alert.mock.calls).toEqual([['no room']]);
});

test('a chosen file is copied to the storage, unless it is too large', async () => {
  const megabyte = new Blob([new Uint8Array(1024 ** 2)]);
  const [short, long] = [new File(['sound'], 'short.wav'), new File(Array(257).fill(megabyte), 'long.wav')];
  const picked = globalThis.ombrix!.ui!.showOpenFilePicker!({ multiple: true });
  const input = document.querySelector<HTMLInputElement>('input[type=file]')!;
  const transfer = new DataTransfer();
  for (const file of [short, long]) transfer.items.add(file);
  input.files = transfer.files;
  input.dispatchEvent(new Event('change'));
  expect(await picked).toEqual([expect.objectContaining({ name: 'short.wav', size: 5 }), long]);
});

test('files can be written to a folder that was chosen in the host', async () => {
  const folder = await globalThis.ombrix!.ui.showDirectoryPicker!({});
  expect(folder).toEqual({ path: '/AndroidExport', name: 'Android folder', isDir: true });
  await globalThis.ombrix!.fs.write('/AndroidExport/a.wav', 'x');
  expect(requests.map(({ action }) => action)).toEqual([
    'chooseFolder',
    'exportStart',
    'exportChunk',
    'exportFinish',
  ]);
});

test('replies need the exact id of the request, and commands are no replies', async () => {
  const commands: string[] = [];
  addEventListener('audio-native-command', (event) => commands.push((event as CustomEvent).detail));
  replies.chooseFolder = ({ id }) => {
    host.postMessage(JSON.stringify({ id: Number(id), ok: false, error: 'a number' }));
    host.postMessage(JSON.stringify({ id, event: 'command', command: 'file.save' }));
    return null;
  };
  await globalThis.ombrix!.ui.showDirectoryPicker!({});
  expect(commands).toEqual(['file.save']);
});

test('a request without a reply is rejected after three minutes', async () => {
  vi.useFakeTimers();
  host.onmessage = null;
  const reply = expect(globalThis.ombrix!.ui.showDirectoryPicker!({})).rejects.toThrow('took too long');
  vi.advanceTimersByTime(180_000);
  await reply;
  vi.useRealTimers();
});
