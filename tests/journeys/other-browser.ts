import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { access, readFile, writeFile } from 'node:fs/promises';
import { connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { findTool } from '../../scripts/tools.js';

export type Engine = 'Firefox' | 'WebKit';

/** The WebDriver commands: the path in WebKit's driver, and the name in Firefox's Marionette protocol. */
const commands = {
  start: ['', 'WebDriver:NewSession'],
  resize: ['window/rect', 'WebDriver:SetWindowRect'],
  setTimeouts: ['timeouts', 'WebDriver:SetTimeouts'],
  open: ['url', 'WebDriver:Navigate'],
  run: ['execute/async', 'WebDriver:ExecuteAsyncScript'],
  performActions: ['actions', 'WebDriver:PerformActions'],
  screenshot: ['screenshot', 'WebDriver:TakeScreenshot'],
} as const;

// biome-ignore lint/suspicious/noExplicitAny: each command returns another type.
type Send = (command: keyof typeof commands, body?: object) => Promise<any>;

/** Generous, for busy machines. */
const timeoutMs = 60_000;

const firefoxPrefs = {
  'marionette.port': 0,
  'media.autoplay.default': 0,
  // A simulated microphone, without a question.
  'media.navigator.permission.disabled': true,
  'media.navigator.streams.fake': true,
  'app.update.auto': false,
  'datareporting.policy.dataSubmissionEnabled': false,
};

/** Features that Safari enables and WebKitGTK doesn't. */
const safariFeatures = [
  'FileSystem',
  'FileSystemWritableStream',
  'AccessHandle',
  'StorageAPI',
  'StorageAPIEstimate',
  'AllowWebGLInWorkers',
];

/** The WebDriver codes of keys without a character. */
const keyCodes: Record<string, string> = { Control: '\uE009', Shift: '\uE008', Enter: '\uE007' };

/**
 * Drives a system-installed Firefox or WebKit, which Playwright doesn't support. The page gets real key and pointer
 * events.
 */
export class OtherBrowser {
  readonly #processes: ChildProcess[];
  readonly #send: Send;

  private constructor(processes: ChildProcess[], send: Send) {
    this.#processes = processes;
    this.#send = send;
  }

  /** `folder` is the browser's profile. `settings` are Firefox's preferences, or the features to enable in WebKit. */
  static async start(engine: Engine, folder: string, settings?: object): Promise<OtherBrowser> {
    const processes: ChildProcess[] = [];
    const run = (tool: string, flags: string[], env: NodeJS.ProcessEnv = {}) => {
      const options = { detached: true, env: { ...process.env, ...env } };
      const started = spawn(findTool(tool)!, flags, {
        ...options,
        stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
      });
      processes.push(started);
      return started;
    };
    try {
      const sound = await startSoundServer(folder, run);
      const start = engine === 'Firefox' ? startFirefox : startWebKit;
      const send = await start(folder, run, sound, settings);
      await send('setTimeouts', { script: timeoutMs, pageLoad: timeoutMs });
      await send('resize', { width: 1440, height: 1000 });
      return new OtherBrowser(processes, send);
    } catch (error) {
      await killAll(processes);
      throw error;
    }
  }

  async open(url: string): Promise<void> {
    await this.#send('open', { url });
    // WebKit's driver may return before the page's scripts have run.
    await this.waitFor(() => document.readyState === 'complete');
  }

  /**
   * Runs a function in the page and returns its result. It has no access to variables outside, only to its arguments.
   */
  async run<Args extends unknown[], Result>(
    work: (...args: Args) => Result | Promise<Result>,
    ...args: Args
  ): Promise<Result> {
    const script = `const [args, done] = arguments;
      Promise.resolve().then(() => (${work})(...args)).then((value) => done({ value }), (error) => done({ error: String(error) }));`;
    const { value, error } = await this.#send('run', { script, args: [args] });
    if (error) throw new Error(error);
    return value;
  }

  /** Calls a function in the page until its result is truthy, and returns that. */
  async waitFor<Args extends unknown[], Result>(
    condition: (...args: Args) => Result | Promise<Result>,
    ...args: Args
  ): Promise<NonNullable<Result>> {
    const end = Date.now() + timeoutMs;
    for (;;) {
      const found = await this.run(condition, ...args);
      if (found) return found;
      if (Date.now() > end) throw new Error(`Not seen within a minute: ${condition} with ${args.join()}`);
      await wait(100);
    }
  }

  /** Clicks the element with exactly this accessible name or text, once it exists and isn't covered. */
  async click(name: string): Promise<void> {
    const place = await this.waitFor((name) => {
      for (const element of document.querySelectorAll('button, a, input, label, [role], [tabindex]')) {
        if ((element.getAttribute('aria-label') ?? element.textContent!.trim()) !== name) continue;
        const { left, top, width, height } = element.getBoundingClientRect();
        const front = document.elementFromPoint(left + width / 2, top + height / 2);
        if (front && element.contains(front)) return [left + width / 2, top + height / 2] as const;
      }
    }, name);
    await this.drag(place);
  }

  /** Selects an option of a list by its label. */
  async select(label: string, option: string): Promise<void> {
    await this.waitFor(
      (label, option) => {
        for (const list of document.querySelectorAll('select')) {
          const name = list.getAttribute('aria-label') ?? list.labels[0]?.textContent?.trim();
          const index = [...list.options].findIndex(({ text }) => text === option);
          if (name !== label || index < 0) continue;
          list.selectedIndex = index;
          for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }));
          return true;
        }
      },
      label,
      option,
    );
  }

  /** Presses a combination of keys, such as "Control+Shift+E". */
  async press(keys: string): Promise<void> {
    const values = keys.split('+').map((key) => keyCodes[key] ?? key);
    await this.#performActions('key', [
      ...values.map((value) => ({ type: 'keyDown', value })),
      ...values.toReversed().map((value) => ({ type: 'keyUp', value })),
    ]);
  }

  /** Presses the pointer at the first point and releases it at the last. */
  async drag(...places: (readonly [x: number, y: number])[]): Promise<void> {
    const [first, ...others] = places.map(([x, y]) => ({
      ...{ type: 'pointerMove', duration: 50 },
      ...{ x: Math.round(x), y: Math.round(y) },
    }));
    const down = { type: 'pointerDown', button: 0 };
    await this.#performActions('pointer', [first, down, ...others, { type: 'pointerUp', button: 0 }]);
  }

  /** Drops a file on the centre of the window. */
  async drop(name: string, content: Uint8Array): Promise<void> {
    await this.run(
      (name, packed) => {
        const bytes = Uint8Array.from(atob(packed), (letter) => letter.charCodeAt(0));
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File([bytes], name));
        const target = document.elementFromPoint(innerWidth / 2, innerHeight / 2)!;
        target.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
      },
      name,
      Buffer.from(content).toString('base64'),
    );
  }

  async screenshot(path: string): Promise<void> {
    await writeFile(path, Buffer.from(await this.#send('screenshot', { full: false }), 'base64'));
  }

  /** Kills the browser with all its processes, as in a crash. */
  kill(): Promise<void> {
    return killAll(this.#processes);
  }

  async #performActions(type: 'key' | 'pointer', actions: object[]): Promise<void> {
    await this.#send('performActions', { actions: [{ type, id: type, actions }] });
  }
}

type Run = (tool: string, flags: string[], env?: NodeJS.ProcessEnv) => ChildProcess;

async function killAll(processes: readonly ChildProcess[]): Promise<void> {
  const running = processes.filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null);
  const exits = running.map((one) => once(one, 'exit'));
  for (const { pid } of running) process.kill(-pid!, 'SIGKILL');
  await Promise.all(exits);
}

/**
 * Starts a sound server with a null output, since browsers don't play without one. Returns the environment variables
 * for clients.
 */
async function startSoundServer(folder: string, run: Run): Promise<NodeJS.ProcessEnv> {
  const socket = join(folder, 'sound');
  const env = { XDG_RUNTIME_DIR: folder };
  const modules = ['module-null-sink', `module-native-protocol-unix auth-anonymous=1 socket=${socket}`];
  const flags = ['-n', '--daemonize=no', '--use-pid-file=no', '--exit-idle-time=-1'];
  run('pulseaudio', [...flags, ...modules.flatMap((module) => ['-L', module])], env);
  await retryUntil(() => access(socket).then(() => true));
  return { ...env, PULSE_SERVER: `unix:${socket}` };
}

/** Starts Firefox, which accepts commands on a port that it writes to its profile. */
async function startFirefox(folder: string, run: Run, env: NodeJS.ProcessEnv, prefs?: object): Promise<Send> {
  const lines = Object.entries({ ...firefoxPrefs, ...prefs }).map(
    ([name, value]) => `user_pref(${JSON.stringify(name)}, ${JSON.stringify(value)});\n`,
  );
  await writeFile(join(folder, 'user.js'), lines.join(''));
  const portFile = join(folder, 'MarionetteActivePort');
  await writeFile(portFile, '');
  run('firefox-esr', ['--headless', '--marionette', '--no-remote', '--profile', folder], env);
  const port = await retryUntil(async () => Number(await readFile(portFile, 'utf8')));
  const socket = connect(port, '127.0.0.1');
  await once(socket, 'data');
  const send = createMarionetteClient(socket);
  await send('start', { capabilities: {} });
  return send;
}

type MarionetteResponse = [error: { message: string } | null, result: { value?: unknown } | null];

/** A client of Firefox's Marionette protocol. Messages are JSON with a prefix: their length in bytes and a colon. */
function createMarionetteClient(socket: Socket): Send {
  const pending = new Map<number, (response: MarionetteResponse) => void>();
  let received: Buffer = Buffer.alloc(0);
  let isClosed = false;
  socket.on('error', () => {});
  socket.on('close', () => {
    isClosed = true;
    for (const resolve of pending.values()) resolve([{ message: 'Firefox has exited.' }, null]);
  });
  socket.on('data', (data: Buffer) => {
    received = Buffer.concat([received, data]);
    for (;;) {
      const start = received.indexOf(':') + 1;
      const end = start + Number(received.toString('utf8', 0, start - 1));
      if (start === 0 || received.length < end) return;
      const [, id, ...response] = JSON.parse(received.toString('utf8', start, end));
      received = received.subarray(end);
      pending.get(id)?.(response);
    }
  });
  let count = 0;
  return async (command, body = {}) => {
    if (isClosed) throw new Error('Firefox has exited.');
    const id = ++count;
    const text = JSON.stringify([0, id, commands[command][1], body]);
    const response = new Promise<MarionetteResponse>((resolve) => pending.set(id, resolve));
    socket.write(`${Buffer.byteLength(text)}:${text}`);
    const [error, result] = await response;
    pending.delete(id);
    if (error) throw new Error(`${command}: ${error.message}`);
    return result && 'value' in result ? result.value : result;
  };
}

/** Starts WebKit with its WebDriver server, which needs a display. */
async function startWebKit(
  folder: string,
  run: Run,
  env: NodeJS.ProcessEnv,
  features: object = safariFeatures,
): Promise<Send> {
  const display = run('Xvfb', ['-displayfd', '3', '-screen', '0', '1500x1100x24', '-nolisten', 'tcp']);
  const [number] = await once(display.stdio[3]!, 'data');
  const port = await findFreePort();
  const screen = { DISPLAY: `:${String(number).trim()}` };
  // Disabled, since WebKit would otherwise wait for a message bus.
  const noBus = { DBUS_SESSION_BUS_ADDRESS: 'disabled:', DBUS_SYSTEM_BUS_ADDRESS: 'disabled:' };
  run('WebKitWebDriver', [`--port=${port}`], { ...env, ...screen, ...noBus });
  let address = `http://127.0.0.1:${port}`;
  await retryUntil(async () => (await fetch(`${address}/status`)).ok);
  const send: Send = async (command, body = {}) => {
    const [path] = commands[command];
    const request = command === 'screenshot' ? {} : { method: 'POST', body: JSON.stringify(body) };
    const response = await fetch(`${address}${path && `/${path}`}`, request);
    const { value } = await response.json();
    if (!response.ok) throw new Error(`${command}: ${value.message}`);
    return value;
  };
  const script = fileURLToPath(new URL('webkit-window.js', import.meta.url));
  const args = [script, folder, ...Object.values(features)];
  address += '/session';
  const window = { 'webkitgtk:browserOptions': { binary: findTool('gjs'), args } };
  const { sessionId } = await send('start', { capabilities: { alwaysMatch: window } });
  address += `/${sessionId}`;
  return send;
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

/** Polls a function until its result is truthy. Errors count as failed attempts. */
async function retryUntil<Result>(attempt: () => Promise<Result>): Promise<Result> {
  const end = Date.now() + timeoutMs;
  for (;;) {
    const result = await attempt().catch(() => null);
    if (result) return result;
    if (Date.now() > end) throw new Error('The browser did not start.');
    await wait(50);
  }
}
