import { texts } from './texts';

type HostReply = { id?: unknown; ok?: unknown; result?: unknown; error?: string };
type HostEvent = { event?: unknown; command?: unknown };

interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: ReturnType<typeof setTimeout>;
}

/** The user may take that long in one of the host's own dialogs. */
const longestWaitMs = 180_000;

let requestCount = 0;
const pending = new Map<unknown, PendingRequest>();

/** Asks the Android host for something and resolves to its answer. */
export function askHost(action: string, payload: Record<string, unknown> = {}): Promise<unknown> {
  return new Promise((resolve, reject) => {
    if (!globalThis.FabrinHost) throw new Error(texts.hostMissing);
    const id = String(++requestCount);
    const timer = setTimeout(() => settle(id)?.reject(new Error(texts.hostTimedOut)), longestWaitMs);
    pending.set(id, { resolve, reject, timer });
    try {
      globalThis.FabrinHost.postMessage(JSON.stringify({ id, action, ...payload }));
    } catch (error) {
      settle(id)?.reject(error as Error);
    }
  });
}

/** Takes every message of the host: a command for the program, or the answer to a request. */
export function receiveFromHost(message: string | (HostReply & HostEvent)): void {
  const { event, command, id, ok, result, error } =
    typeof message === 'string' ? JSON.parse(message) : message;
  if (event === 'command') {
    dispatchEvent(new CustomEvent('audio-native-command', { detail: command }));
    return;
  }
  const request = settle(id);
  if (ok === true) request?.resolve(result);
  else request?.reject(new Error(error || texts.hostFailed));
}

function settle(id: unknown): PendingRequest | undefined {
  const request = pending.get(id);
  clearTimeout(request?.timer);
  pending.delete(id);
  return request;
}
