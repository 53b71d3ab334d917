import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { access, readFile, writeFile } from 'node:fs/promises';
import { connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { findTool } from '../../scripts/tools.js';

export type Engine = 'Firefox' | 'WebKit';

/** What WebDriver calls each command: the path that WebKit's driver serves, and the name in Firefox. */
const commands = {
  start: ['', 'WebDriver:NewSession'],
  size: ['window/rect', 'WebDriver:SetWindowRect'],
  limit: ['timeouts', 'WebDriver:SetTimeouts'],
  open: ['url', 'WebDriver:Navigate'],
  run: ['execute/async', 'WebDriver:ExecuteAsyncScript'],
  act: ['actions', 'WebDriver:PerformActions'],
  picture: ['screenshot', 'WebDriver:TakeScreenshot'],
} as const;

// biome-ignore lint/suspicious/noExplicitAny: each command has an answer of its own.
type Send = (command: keyof typeof commands, body?: object) => Promise<any>;

/** Longer than anything takes on a busy machine. */
const patienceMs = 60_000;

const firefoxPrefs = {
  'marionette.port': 0,
  'media.autoplay.default': 0,
  'app.update.auto': false,
  'datareporting.policy.dataSubmissionEnabled': false,
};

/** What Safari has switched on and WebKit alone has not. */
const safariFeatures = [
  'FileSystem',
  'FileSystemWritableStream',
  'AccessHandle',
  'StorageAPI',
  'StorageAPIEstimate',
  'AllowWebGLInWorkers',
];

/** Keys that have no character of their own. */
const keyCodes: Record<string, string> = { Control: '\uE009', Shift: '\uE008', Enter: '\uE007' };

/**
 * A window in one of the browsers that Playwright cannot drive as the system brings them. Its page sees real keys and a
 * real pointer.
 */
export class OtherBrowser {
  readonly #processes: ChildProcess[];
  readonly #send: Send;

  private constructor(processes: ChildProcess[], send: Send) {
    this.#processes = processes;
    this.#send = send;
  }

  /** `folder` keeps what pages store. `settings` are Firefox's, or the features of WebKit. */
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
      const sound = await startSound(folder, run);
      const start = engine === 'Firefox' ? startFirefox : startWebKit;
      const send = await start(folder, run, sound, settings);
      await send('limit', { script: patienceMs, pageLoad: patienceMs });
      await send('size', { width: 1440, height: 1000 });
      return new OtherBrowser(processes, send);
    } catch (error) {
      await endAll(processes);
      throw error;
    }
  }

  async open(url: string): Promise<void> {
    await this.#send('open', { url });
    // WebKit's driver may be back before the page's scripts have run.
    await this.until(() => document.readyState === 'complete');
  }

  /** Runs a function in the page, where it knows nothing but its arguments, and answers with what it comes to. */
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

  /** Waits until the function answers with something, and passes that on. */
  async until<Args extends unknown[], Result>(
    look: (...args: Args) => Result | Promise<Result>,
    ...args: Args
  ): Promise<NonNullable<Result>> {
    const end = Date.now() + patienceMs;
    for (;;) {
      const found = await this.run(look, ...args);
      if (found) return found;
      if (Date.now() > end) throw new Error(`Not seen within a minute: ${look} with ${args.join()}`);
      await wait(100);
    }
  }

  /** Clicks what has exactly this name or text, once it is there and nothing lies above it. */
  async click(name: string): Promise<void> {
    const place = await this.until((name) => {
      for (const element of document.querySelectorAll('button, a, input, label, [role], [tabindex]')) {
        if ((element.getAttribute('aria-label') ?? element.textContent!.trim()) !== name) continue;
        const { left, top, width, height } = element.getBoundingClientRect();
        const front = document.elementFromPoint(left + width / 2, top + height / 2);
        if (front && element.contains(front)) return [left + width / 2, top + height / 2] as const;
      }
    }, name);
    await this.drag(place);
  }

  /** Picks an option of the list that a label names. */
  async select(label: string, option: string): Promise<void> {
    await this.until(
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

  /** Keys held together, such as "Control+Shift+E". */
  async press(keys: string): Promise<void> {
    const values = keys.split('+').map((key) => keyCodes[key] ?? key);
    await this.#act('key', [
      ...values.map((value) => ({ type: 'keyDown', value })),
      ...values.toReversed().map((value) => ({ type: 'keyUp', value })),
    ]);
  }

  /** Presses the pointer at the first place and lets go of it at the last. */
  async drag(...places: (readonly [x: number, y: number])[]): Promise<void> {
    const [first, ...others] = places.map(([x, y]) => ({
      ...{ type: 'pointerMove', duration: 50 },
      ...{ x: Math.round(x), y: Math.round(y) },
    }));
    const down = { type: 'pointerDown', button: 0 };
    await this.#act('pointer', [first, down, ...others, { type: 'pointerUp', button: 0 }]);
  }

  /** Drops a file on the middle of the window. */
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
    await writeFile(path, Buffer.from(await this.#send('picture', { full: false }), 'base64'));
  }

  /** Ends it with all its processes, without a word to the page. */
  end(): Promise<void> {
    return endAll(this.#processes);
  }

  async #act(type: 'key' | 'pointer', actions: object[]): Promise<void> {
    await this.#send('act', { actions: [{ type, id: type, actions }] });
  }
}

type Run = (tool: string, flags: string[], env?: NodeJS.ProcessEnv) => ChildProcess;

async function endAll(processes: readonly ChildProcess[]): Promise<void> {
  const living = processes.filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null);
  const gone = living.map((one) => once(one, 'exit'));
  for (const { pid } of living) process.kill(-pid!, 'SIGKILL');
  await Promise.all(gone);
}

/** A sound server that plays into nothing, since without one no browser plays. Answers with how to find it. */
async function startSound(folder: string, run: Run): Promise<NodeJS.ProcessEnv> {
  const socket = join(folder, 'sound');
  const env = { XDG_RUNTIME_DIR: folder };
  const modules = ['module-null-sink', `module-native-protocol-unix auth-anonymous=1 socket=${socket}`];
  const flags = ['-n', '--daemonize=no', '--use-pid-file=no', '--exit-idle-time=-1'];
  run('pulseaudio', [...flags, ...modules.flatMap((module) => ['-L', module])], env);
  await until(() => access(socket).then(() => true));
  return { ...env, PULSE_SERVER: `unix:${socket}` };
}

/** Firefox takes the commands by itself, on a port that it writes into its folder. */
async function startFirefox(folder: string, run: Run, env: NodeJS.ProcessEnv, prefs?: object): Promise<Send> {
  const lines = Object.entries({ ...firefoxPrefs, ...prefs }).map(
    ([name, value]) => `user_pref(${JSON.stringify(name)}, ${JSON.stringify(value)});\n`,
  );
  await writeFile(join(folder, 'user.js'), lines.join(''));
  const portFile = join(folder, 'MarionetteActivePort');
  await writeFile(portFile, '');
  run('firefox-esr', ['--headless', '--marionette', '--no-remote', '--profile', folder], env);
  const port = await until(async () => Number(await readFile(portFile, 'utf8')));
  const socket = connect(port, '127.0.0.1');
  await once(socket, 'data');
  const send = speakTo(socket);
  await send('start', { capabilities: {} });
  return send;
}

type Answer = [error: { message: string } | null, result: { value?: unknown } | null];

/** Messages are JSON, each behind its length in bytes and a colon. */
function speakTo(socket: Socket): Send {
  const waiting = new Map<number, (answer: Answer) => void>();
  let received: Buffer = Buffer.alloc(0);
  let isGone = false;
  socket.on('error', () => {});
  socket.on('close', () => {
    isGone = true;
    for (const take of waiting.values()) take([{ message: 'Firefox has gone.' }, null]);
  });
  socket.on('data', (data: Buffer) => {
    received = Buffer.concat([received, data]);
    for (;;) {
      const start = received.indexOf(':') + 1;
      const end = start + Number(received.toString('utf8', 0, start - 1));
      if (start === 0 || received.length < end) return;
      const [, id, ...answer] = JSON.parse(received.toString('utf8', start, end));
      received = received.subarray(end);
      waiting.get(id)?.(answer);
    }
  });
  let count = 0;
  return async (command, body = {}) => {
    if (isGone) throw new Error('Firefox has gone.');
    const id = ++count;
    const text = JSON.stringify([0, id, commands[command][1], body]);
    const answered = new Promise<Answer>((resolve) => waiting.set(id, resolve));
    socket.write(`${Buffer.byteLength(text)}:${text}`);
    const [error, result] = await answered;
    waiting.delete(id);
    if (error) throw new Error(`${command}: ${error.message}`);
    return result && 'value' in result ? result.value : result;
  };
}

/** WebKit has a driver that serves the commands, and needs a display. */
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
  // Without a session, WebKit would wait for a message bus that never comes.
  const noBus = { DBUS_SESSION_BUS_ADDRESS: 'disabled:', DBUS_SYSTEM_BUS_ADDRESS: 'disabled:' };
  run('WebKitWebDriver', [`--port=${port}`], { ...env, ...screen, ...noBus });
  let address = `http://127.0.0.1:${port}`;
  await until(async () => (await fetch(`${address}/status`)).ok);
  const send: Send = async (command, body = {}) => {
    const [path] = commands[command];
    const request = command === 'picture' ? {} : { method: 'POST', body: JSON.stringify(body) };
    const answer = await fetch(`${address}${path && `/${path}`}`, request);
    const { value } = await answer.json();
    if (!answer.ok) throw new Error(`${command}: ${value.message}`);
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

/** Asks again and again until the answer is a good one. */
async function until<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  const end = Date.now() + patienceMs;
  for (;;) {
    const answer = await ask().catch(() => null);
    if (answer) return answer;
    if (Date.now() > end) throw new Error('The browser did not start.');
    await wait(50);
  }
}
