import type { App } from '../app';
import type { AppDocument } from '../documents/document';
import { freeStorage } from '../free-storage';
import { oncePerFrame } from '../ui/animation-frames';
import { formatBytes } from '../ui/byte-size';

/** The audio under the pointer in an editor: a level at a frame, and its channel if that is unambiguous. */
export interface CursorData {
  frame: number;
  rate: number;
  channel?: string;
  db: number;
}

/** The readouts of the status bar that don't come from a document. */
export interface StatusLive {
  cursor: CursorData | null;
  /** Free storage. Null: the browser doesn't report it. */
  freeBytes: number | null;
  /** The number of dropouts since playback started. */
  dropped: number;
}

/** The fields in the order of the cells. */
const statusFields = [
  { id: 'cursor', label: 'Data Under Cursor', shown: true },
  { id: 'frameRate', label: 'Video Frame Rate', shown: true },
  { id: 'fileStatus', label: 'File Status', shown: false },
  { id: 'sampleType', label: 'Sample Type', shown: true },
  { id: 'size', label: 'Uncompressed Audio Size', shown: true },
  { id: 'duration', label: 'Duration', shown: true },
  { id: 'freeSpace', label: 'Free Space', shown: true },
  { id: 'freeTime', label: 'Free Space (Time)', shown: false },
  { id: 'dropped', label: 'Detect Dropped Samples', shown: false },
] as const;

type StatusField = (typeof statusFields)[number]['id'];

/** The texts of the status bar's cells, from left to right. */
export function statusFieldTexts(app: App, live: StatusLive): string[] {
  const { active } = app;
  const shown = readShownFields(app);
  const texts = new Map<StatusField, string>();
  if (live.freeBytes !== null) texts.set('freeSpace', `${formatBytes(live.freeBytes)} free`);
  if (active) {
    const { channels, sampleType, size } = active.facts;
    const { cursor, freeBytes, dropped } = live;
    if (cursor) texts.set('cursor', cursorText(app, cursor));
    const fps = app.videoFrameRate?.(active) ?? 0;
    if (fps > 0) texts.set('frameRate', `${fps} fps`);
    texts.set('fileStatus', fileStatus(app, active));
    texts.set('sampleType', `${active.sampleRate} Hz • ${sampleType}`);
    if (size !== undefined) texts.set('size', formatBytes(size));
    texts.set('duration', app.formatLength(active.length, active.sampleRate));
    if (freeBytes !== null) {
      texts.set('freeTime', `${formatFreeTime(freeSeconds(freeBytes, active.sampleRate, channels))} free`);
    }
    if (dropped > 0) texts.set('dropped', `${dropped} dropped`);
  }
  return statusFields.flatMap(({ id }) => (shown[id] && texts.get(id)) || []);
}

/** Registers the commands that toggle the cells of the status bar, and updates the live readouts. */
export function registerStatusFields(app: App): void {
  const live: StatusLive = { cursor: null, freeBytes: null, dropped: 0 };
  app.statusLive = live;
  app.commands.register(
    statusFields.map(({ id, label }) => ({
      id: `status.${id}`,
      label,
      checked: () => readShownFields(app)[id],
      run: () => {
        const shown = readShownFields(app);
        app.prefs.set('statusFields', { ...shown, [id]: !shown[id] });
      },
    })),
  );

  const emitLive = oncePerFrame(() => app.emit('status-live'));
  const emitIfShown = (field: StatusField) => {
    if (readShownFields(app)[field]) emitLive();
  };
  app.on('cursor-data', (cursor) => {
    live.cursor = cursor;
    emitIfShown('cursor');
  });
  for (const dropout of ['underrun', 'output-underrun'] as const) {
    app.engine.on(dropout, () => {
      live.dropped++;
      emitIfShown('dropped');
    });
  }
  app.on('transport', (state) => {
    if (state !== 'playing' || live.dropped === 0) return;
    live.dropped = 0;
    emitLive();
  });

  const measureFreeSpace = async () => {
    const shown = readShownFields(app);
    if (!shown.freeSpace && !shown.freeTime) return;
    live.freeBytes = await freeStorage();
    emitLive();
  };
  app.on('documents', measureFreeSpace);
  app.on('exported', measureFreeSpace);
  app.on('stored-file-change', measureFreeSpace);
  app.on('prefs', (key) => {
    if (key === 'statusFields') measureFreeSpace();
  });
  measureFreeSpace();
}

/** "1 h 2 min", "12 min" or "59 s". */
export function formatFreeTime(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return '';
  const minutes = Math.floor(seconds / 60);
  if (minutes >= 60) return `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
  return minutes >= 1 ? `${minutes} min` : `${Math.floor(seconds)} s`;
}

function readShownFields(app: App): Record<StatusField, boolean> {
  const stored = app.prefs.get('statusFields');
  return Object.fromEntries(statusFields.map(({ id, shown }) => [id, stored[id] ?? shown])) as Record<
    StatusField,
    boolean
  >;
}

function cursorText(app: App, { frame, rate, channel, db }: CursorData): string {
  const level = Number.isFinite(db) ? `${db.toFixed(1)} dB` : '-∞ dB';
  return `${channel ? `${channel}: ` : ''}${level} @ ${app.formatTime(frame, rate)}`;
}

function fileStatus(app: App, document: AppDocument): string {
  if (app.recording) return 'Recording';
  if (document.dirty) return 'Modified';
  return document.source.type === 'new' ? 'Not saved' : 'Saved';
}

/** The duration of a recording in 32-bit float that fits in the free storage, in seconds. */
function freeSeconds(bytes: number, rate: number, channels: number): number {
  return bytes / (rate * Math.max(1, channels * 4));
}

declare module '../services' {
  interface AppServices {
    statusLive?: StatusLive;
    /** The frame rate of the video that a document shows or came from. */
    videoFrameRate?(document: AppDocument): number | undefined;
  }
  interface AppEvents {
    /** A live readout of the status bar has changed. Sent at most once per display frame. */
    'status-live': [];
    /** The pointer has moved over audio, or left it. */
    'cursor-data': [data: CursorData | null];
  }
}
