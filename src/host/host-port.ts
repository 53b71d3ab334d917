import { texts } from './texts';

/** The page's end of the line to the Android host, which carries texts both ways. */
export interface HostPort {
  postMessage(text: string): void;
  onmessage?: (event: { data: unknown }) => void;
}

declare global {
  /** Only there when the Android host has started the page. */
  var FabrinHost: HostPort | undefined;
}

const handOver = 'OMBRIX_QUAVELLE_LOCAL_PORT';
const longestText = 100_000;
const longestQueue = 32;

/**
 * Waits on the page for the port that the host hands over once it has loaded, and keeps what is sent
 * before. The first port stays for the life of the page.
 */
export function listenForHostPort(page: Window): HostPort {
  let port: MessagePort | null = null;
  const queue: string[] = [];
  const host: HostPort = {
    postMessage(text) {
      if (typeof text !== 'string' || text.length > longestText) throw new Error(texts.invalidRequest);
      if (port) port.postMessage(text);
      else if (queue.length < longestQueue) queue.push(text);
      else throw new Error(texts.noChannel);
    },
  };
  page.addEventListener('message', (event) => {
    if (port || event.data !== handOver || event.ports.length !== 1 || !isFromHost(event, page)) return;
    port = event.ports[0];
    port.onmessage = ({ data }) => host.onmessage?.({ data });
    for (const text of queue.splice(0)) port.postMessage(text);
  });
  return host;
}

/** The host's message has neither a window nor an origin. Other pages have both, and must not get exported files. */
function isFromHost({ source, origin }: MessageEvent, page: Window): boolean {
  return (!source || source === page) && (!origin || origin === page.origin);
}
