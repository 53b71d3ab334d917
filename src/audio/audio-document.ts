import type { App } from '../core/app';
import type { AppDocument, DocumentEvents, DocumentSource, DocumentView } from '../core/documents/document';
import { History } from '../core/documents/history';
import { markerPrefs } from '../core/documents/marker-prefs';
import { carryMarkerChange, type Marker, onlyMarkersChanged } from '../core/documents/markers';
import { Emitter } from '../core/emitter';
import { shortestView } from '../timeline/zoom';
import { SampleChannel } from './samples';
import { type AudioState, type MetadataRecord, stateLength } from './state';

/** Facts about the file. `bitDepth` follows conversions and their undoing. */
export interface AudioInfo {
  bitDepth: number;
  format: string;
  [fact: string]: unknown;
}

/** The session that a file was mixed down from. */
export interface AudioOrigin {
  sessionId: string;
  name: string;
  path: string | null;
}

export interface AudioDocumentOptions {
  name: string;
  sampleRate: number;
  channels: readonly SampleChannel[];
  markers?: readonly Marker[];
  info?: Partial<AudioInfo>;
  source?: DocumentSource;
  meta?: MetadataRecord;
  origin?: AudioOrigin | null;
}

export interface AudioSelection {
  start: number;
  end: number;
  /** One on/off flag a channel. */
  channels: boolean[];
}

/** Where an edit leaves the selection and the cursor. */
export interface EditPlacement {
  selection?: { start: number; end: number };
  cursor?: number;
}

interface Quietly {
  silent?: boolean;
}

let documentCount = 0;

/**
 * One open audio file: its steps, selection, cursor and view. Every change to the audio goes through
 * `apply`, always called on the document, since features may stand in between.
 */
export class AudioDocument extends Emitter<DocumentEvents> implements AppDocument {
  readonly id = `f${++documentCount}`;
  readonly kind = 'audio';
  name: string;
  readonly info: AudioInfo;
  source: DocumentSource;
  readonly origin: AudioOrigin | null;
  readonly history: History<AudioState>;
  /** The state last saved; null for audio that was never saved, such as a recovered file. */
  savedState: AudioState | null;
  view: Required<DocumentView>;
  selection: AudioSelection;
  cursor = 0;
  /** What the restoration effects have learned about this file. */
  noisePrint: unknown = null;
  soundModel: unknown = null;
  /** The bit depth from before the first conversion. */
  baseBitDepth?: number;

  constructor(options: AudioDocumentOptions) {
    super();
    const { sampleRate, channels, markers = [], meta = {} } = options;
    this.name = options.name;
    this.info = { bitDepth: 32, format: 'wav', ...options.info };
    this.source = options.source ?? { type: 'new' };
    this.origin = options.origin ?? null;
    this.history = new History<AudioState>({ sampleRate, channels, markers, meta });
    this.savedState = this.state;
    this.view = { start: 0, end: Math.max(this.length, sampleRate), amp: 1 };
    this.selection = { start: 0, end: 0, channels: channels.map(() => true) };
    this.history.on('change', () => {
      this.#followBitDepth();
      this.clampView();
      this.emit('change', { kind: 'history' });
    });
  }

  /** A new file of silence. */
  static blank({
    name = 'Untitled',
    sampleRate = 48000,
    channels: count = 2,
    seconds = 0,
    bitDepth = 32,
  } = {}): AudioDocument {
    const silence = SampleChannel.silence(Math.round(seconds * sampleRate));
    const channels = Array.from({ length: count }, () => silence);
    return new AudioDocument({ name, sampleRate, channels, info: { bitDepth } });
  }

  get state(): AudioState {
    return this.history.state;
  }

  get sampleRate(): number {
    return this.state.sampleRate;
  }

  get channelCount(): number {
    return this.state.channels.length;
  }

  get length(): number {
    return stateLength(this.state);
  }

  /** In seconds. */
  get duration(): number {
    return this.length / this.sampleRate;
  }

  /** While another state than the saved one is current. Undoing back to it makes the document clean. */
  get dirty(): boolean {
    return this.state !== this.savedState;
  }

  get hasSelection(): boolean {
    return this.selection.end > this.selection.start;
  }

  /** Null while every channel is on, which edits take as all. */
  get channelMask(): boolean[] | null {
    return this.selection.channels.every(Boolean) ? null : this.selection.channels;
  }

  /** What commands on "the selection or the whole file" work on. */
  editRange(): [start: number, end: number] {
    return this.hasSelection ? [this.selection.start, this.selection.end] : [0, this.length];
  }

  /** Records an edit as a step. False when there is nothing to record. */
  apply(label: string, state: AudioState, { selection, cursor }: EditPlacement = {}): boolean {
    const before = this.state;
    if (state === before) return false;
    if (state.bitDepth && !before.bitDepth) this.baseBitDepth ??= this.info.bitDepth;
    if (!markerPrefs.undo && onlyMarkersChanged(before, state)) {
      this.history.outside(state, carryMarkerChange(before.markers, state.markers));
    } else {
      this.history.push(label, state);
    }
    if (selection) this.setSelection(selection.start, selection.end, { silent: true });
    if (cursor !== undefined) this.setCursor(cursor, { silent: true });
    this.clampView();
    this.emit('change', { kind: 'edit', label });
    return true;
  }

  /** Edits made since that state leave the document changed. */
  markSaved(state = this.state): void {
    this.savedState = state;
    this.emit('change', { kind: 'saved' });
  }

  rename(name: string): void {
    this.name = name;
    this.emit('change', { kind: 'rename' });
  }

  setSelection(a: number, b: number, { channels, silent }: Quietly & { channels?: boolean[] } = {}): void {
    const flags = (channels ?? this.selection.channels).slice(0, this.channelCount);
    if (!flags.includes(true)) flags.fill(true);
    while (flags.length < this.channelCount) flags.push(true);
    this.selection = {
      start: this.#clampFrame(Math.min(a, b)),
      end: this.#clampFrame(Math.max(a, b)),
      channels: flags,
    };
    if (!silent) this.emit('change', { kind: 'selection' });
  }

  /** Switches a channel on or off for selecting and editing. The last one stays on. */
  setChannelEnabled(channel: number, on: boolean): void {
    const channels = this.selection.channels.with(channel, on);
    if (!channels.includes(true)) return;
    this.selection = { ...this.selection, channels };
    this.emit('change', { kind: 'selection' });
  }

  setCursor(frame: number, { silent }: Quietly = {}): void {
    this.cursor = this.#clampFrame(frame);
    if (!silent) this.emit('change', { kind: 'cursor' });
  }

  /** Shows these frames, as far as the file goes: at least a few, at most all of it or one second. */
  setView(start: number, end: number, { silent }: Quietly = {}): void {
    const length = Math.max(1, this.length);
    const span = Math.min(Math.max(shortestView, end - start), Math.max(length, this.sampleRate));
    const from = Math.min(Math.max(0, start), Math.max(0, length - span));
    this.view = { start: from, end: from + span, amp: this.view.amp };
    if (!silent) this.emit('change', { kind: 'view' });
  }

  setAmp(amp: number): void {
    this.view = { ...this.view, amp: Math.min(1000, Math.max(0.05, amp)) };
    this.emit('change', { kind: 'view' });
  }

  /** Brings view, selection and cursor back inside a file whose length or channels changed. */
  clampView(): void {
    this.setView(this.view.start, this.view.end, { silent: true });
    this.setSelection(this.selection.start, this.selection.end, { silent: true });
    this.cursor = Math.min(this.cursor, this.length);
  }

  #clampFrame(frame: number): number {
    return Math.min(this.length, Math.max(0, Math.round(frame)));
  }

  #followBitDepth(): void {
    this.info.bitDepth = this.state.bitDepth ?? this.baseBitDepth ?? this.info.bitDepth;
  }
}

/** The active document where it is an audio file, which most editing commands need. */
export function activeAudioDocument({ active }: App): AudioDocument | null {
  return active instanceof AudioDocument ? active : null;
}
