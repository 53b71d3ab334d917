import type { App } from '../app';
import { isCancellation } from '../command';
import { Emitter } from '../emitter';

/** The types in sort order. */
export const eventTypes = [
  { id: 'error', label: 'Error', icon: 'circle-alert' },
  { id: 'warning', label: 'Warning', icon: 'triangle-alert' },
  { id: 'info', label: 'Information', icon: 'info' },
] as const;

export type EventType = (typeof eventTypes)[number]['id'];

export interface EventEntry {
  /** Increases with every event and is never reused. */
  readonly id: number;
  readonly type: EventType;
  /** Milliseconds since 1970. */
  readonly time: number;
  /** The source of the event: a document, the program or the audio engine. */
  readonly name: string;
  readonly message: string;
}

export type EventColumn = 'type' | 'time' | 'name' | 'event';
export type SortDirection = 'asc' | 'desc';

/** The notices, status messages and errors since the page was opened. */
export class EventLog extends Emitter<{ change: [{ added?: EventEntry }] }> {
  /** Oldest first. */
  entries: readonly EventEntry[] = [];
  readonly limit: number;
  readonly #now: () => number;
  #lastId = 0;

  constructor(limit = 500, now = Date.now) {
    super();
    this.limit = limit;
    this.#now = now;
  }

  /** Adds an event. Returns null if the message is empty. */
  add(event: { type?: EventType; name?: string; message: string }): EventEntry | null {
    const message = event.message.trim();
    if (!message) return null;
    const { type = 'info', name = '' } = event;
    const added: EventEntry = { id: ++this.#lastId, type, time: this.#now(), name, message };
    this.entries = [...this.entries, added].slice(-this.limit);
    this.emit('change', { added });
    return added;
  }

  remove(ids: Iterable<number>): void {
    const removed = new Set(ids);
    const left = this.entries.filter(({ id }) => !removed.has(id));
    if (left.length === this.entries.length) return;
    this.entries = left;
    this.emit('change', {});
  }

  clear(): void {
    this.remove(this.entries.map(({ id }) => id));
  }
}

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
const typeOrder = new Map<string, number>(eventTypes.map(({ id }, index) => [id, index]));

const comparisons: Record<EventColumn, (a: EventEntry, b: EventEntry) => number> = {
  type: (a, b) => typeOrder.get(a.type)! - typeOrder.get(b.type)!,
  time: (a, b) => a.time - b.time,
  name: (a, b) => collator.compare(a.name, b.name),
  event: (a, b) => collator.compare(a.message, b.message),
};

export function sortEvents(
  entries: readonly EventEntry[],
  column: EventColumn = 'time',
  direction: SortDirection = 'asc',
): EventEntry[] {
  const sign = direction === 'desc' ? -1 : 1;
  return entries.toSorted((a, b) => sign * (comparisons[column](a, b) || a.id - b.id));
}

/** Creates the log of the App, which records notices, status messages, dropouts and unhandled errors. */
export function installEventLog(app: App): EventLog {
  const log = new EventLog();
  app.eventLog = log;
  const subject = () => app.active?.name ?? 'Quavelle';

  app.on('notice', (message, { error, warning }) => {
    log.add({ type: error ? 'error' : warning ? 'warning' : 'info', name: subject(), message });
  });
  let lastStatus = app.statusMessage;
  app.on('status', (message, temporary) => {
    if (temporary) return;
    if (message !== lastStatus) log.add({ name: subject(), message });
    lastStatus = message;
  });
  const logDropout = (at: number, reason: string) => {
    const time = app.active ? ` at ${app.formatTime(Math.max(0, Math.round(at)))}` : '';
    log.add({ type: 'warning', name: subject(), message: `Playback dropout${time}: ${reason}` });
  };
  app.engine.on('underrun', ({ at }) => logDropout(at, 'audio data did not arrive in time.'));
  app.engine.on('output-underrun', ({ seconds, at }) => {
    logDropout(at, `the mix was not ready in time for ${Math.ceil(1000 * seconds)} ms of sound.`);
  });
  app.engine.on('engine-error', (message) => {
    log.add({ type: 'error', name: 'Audio engine', message: `Audio engine error: ${message}` });
  });
  addEventListener('error', ({ message }) => {
    if (message) log.add({ type: 'error', name: 'Quavelle', message });
  });
  addEventListener('unhandledrejection', ({ reason }) => {
    if (isCancellation(reason)) return;
    const message = reason?.message || (reason ? String(reason) : 'Unknown error');
    log.add({ type: 'error', name: 'Quavelle', message });
  });
  return log;
}

declare module '../services' {
  interface AppServices {
    eventLog?: EventLog;
  }
}
