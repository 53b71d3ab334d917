import { texts } from './texts';

type HostReply = { id?: unknown; ok?: unknown; result?: unknown; error?: string };
type HostEvent = { event?: unknown; command?: unknown };

interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: ReturnType<typeof setTimeout>;
}

/** Long, since the host may have to wait for the user in a dialog. */
const timeoutMs = 180_000;

let requestCount = 0;
const pending = new Map<unknown, PendingRequest>();

/** Sends a request to the Android host. Resolves to the result in its reply. */
export function callHost(action: string, payload: Record<string, unknown> = {}): Promise<unknown> {
  return new Promise((resolve, reject) => {
    if (!globalThis.FabrinHost) throw new Error(texts.hostMissing);
    const id = String(++requestCount);
    const timer = setTimeout(() => takePending(id)?.reject(new Error(texts.hostTimedOut)), timeoutMs);
    pending.set(id, { resolve, reject, timer });
    try {
      globalThis.FabrinHost.postMessage(JSON.stringify({ id, action, ...payload }));
    } catch (error) {
      takePending(id)?.reject(error as Error);
    }
  });
}

/** Handles a message of the host: a command for the program, or the reply to a request. */
export function receiveFromHost(message: string | (HostReply & HostEvent)): void {
  const { event, command, id, ok, result, error } =
    typeof message === 'string' ? JSON.parse(message) : message;
  if (event === 'command') {
    dispatchEvent(new CustomEvent('audio-native-command', { detail: command }));
    return;
  }
  const request = takePending(id);
  if (ok === true) request?.resolve(result);
  else request?.reject(new Error(error || texts.hostFailed));
}

function takePending(id: unknown): PendingRequest | undefined {
  const request = pending.get(id);
  clearTimeout(request?.timer);
  pending.delete(id);
  return request;
}
