import { texts } from './texts';

/** A message port to the Android host. All messages are text. */
export interface HostPort {
  postMessage(text: string): void;
  onmessage?: (event: { data: unknown }) => void;
}

declare global {
  /** Undefined outside the Android app. */
  var FabrinHost: HostPort | undefined;
}

const portMessage = 'OMBRIX_QUAVELLE_LOCAL_PORT';
const maxMessageLength = 100_000;
const maxQueueLength = 32;

/**
 * Waits for the port that the host transfers after the page has loaded. Messages are queued until then. Later ports are
 * ignored.
 */
export function listenForHostPort(page: Window): HostPort {
  let port: MessagePort | null = null;
  const queue: string[] = [];
  const host: HostPort = {
    postMessage(text) {
      if (typeof text !== 'string' || text.length > maxMessageLength) throw new Error(texts.invalidRequest);
      if (port) port.postMessage(text);
      else if (queue.length < maxQueueLength) queue.push(text);
      else throw new Error(texts.noChannel);
    },
  };
  page.addEventListener('message', (event) => {
    if (port || event.data !== portMessage || event.ports.length !== 1 || !isFromHost(event, page)) return;
    port = event.ports[0];
    port.onmessage = ({ data }) => host.onmessage?.({ data });
    for (const text of queue.splice(0)) port.postMessage(text);
  });
  return host;
}

/**
 * The host's message has neither a source nor an origin. Messages from other pages have both. Their ports are ignored,
 * since exported files would be sent there.
 */
function isFromHost({ source, origin }: MessageEvent, page: Window): boolean {
  return (!source || source === page) && (!origin || origin === page.origin);
}
