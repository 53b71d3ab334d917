import type { App } from '../core/app';
import type { DocumentFacts, DocumentSelection, DocumentSource } from '../core/documents/document';
import type { Marker } from '../core/documents/markers';
import {
  type EditPlacement,
  type SilentOptions,
  TimelineDocument,
} from '../core/documents/timeline-document';
import type { NoisePrint } from '../effects/noise-print';
import type { SoundModel } from '../effects/sound-model';
import { fitChannelFlags } from './edits';
import { SampleChannel } from './samples';
import { type AudioState, type MetadataRecord, stateLength } from './state';

/** Facts about the file. `bitDepth` follows conversions, and undo. */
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

export interface AudioSelection extends DocumentSelection {
  /** One on/off flag a channel. */
  channels: boolean[];
}

interface AudioPlacement extends EditPlacement {
  /** The enabled channels, if the edit has changed the number of channels. */
  channels?: readonly boolean[];
}

let documentCount = 0;

/** An open audio file: a timeline document whose states hold samples. */
export class AudioDocument extends TimelineDocument<AudioState, AudioPlacement> {
  readonly id = `f${++documentCount}`;
  readonly kind = 'audio';
  readonly info: AudioInfo;
  readonly origin: AudioOrigin | null;
  declare selection: AudioSelection;
  /** The noise print and sound model that restoration effects have learned from this file. */
  noisePrint: NoisePrint | null = null;
  soundModel: SoundModel | null = null;
  /** A note for the export dialog, such as that markers are missing. Empty: none. */
  exportNote = '';
  /** The bit depth from before the first conversion. */
  baseBitDepth?: number;

  constructor(options: AudioDocumentOptions) {
    const { name, source, sampleRate, channels, markers = [], meta = {} } = options;
    super({ name, source, state: { sampleRate, channels, markers, meta } });
    this.info = { bitDepth: 32, format: 'wav', ...options.info };
    this.origin = options.origin ?? null;
    this.selection = { start: 0, end: 0, channels: channels.map(() => true) };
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

  get facts(): DocumentFacts {
    const { channelCount, info, length } = this;
    const { bitDepth, format } = info;
    const depth = bitDepth === 32 ? '32-bit (float)' : `${bitDepth}-bit`;
    return {
      icon: 'file-audio',
      channels: channelCount,
      bitDepth,
      format: (format ?? '').toUpperCase(),
      sampleType: `${depth} • ${['Mono', 'Stereo'][channelCount - 1] ?? `${channelCount} ch`}`,
      size: length * channelCount * Math.max(1, Math.round((bitDepth || 32) / 8)),
    };
  }

  get channelCount(): number {
    return this.state.channels.length;
  }

  get length(): number {
    return stateLength(this.state);
  }

  /** The channels that are on. Null: all. */
  get channelMask(): boolean[] | null {
    return this.selection.channels.every(Boolean) ? null : this.selection.channels;
  }

  override record(label: string, state: AudioState, placement?: AudioPlacement): boolean {
    if (state.bitDepth && !this.state.bitDepth) this.baseBitDepth ??= this.info.bitDepth;
    return super.record(label, state, placement);
  }

  /** Without `channels`, the same channels stay on, as far as they still exist. */
  override setSelection(
    a: number,
    b: number,
    { channels, silent }: SilentOptions & { channels?: readonly boolean[] } = {},
  ): void {
    const flags = channels ?? this.selection.channels;
    this.selection = { ...this.selection, channels: fitChannelFlags(flags, this.channelCount) };
    super.setSelection(a, b, { silent });
  }

  /** Switches a channel on or off for selecting and editing. The last one can't be switched off. */
  setChannelEnabled(channel: number, on: boolean): void {
    const channels = this.selection.channels.with(channel, on);
    if (!channels.includes(true)) return;
    this.selection = { ...this.selection, channels };
    this.emit('change', { kind: 'selection' });
  }

  protected override onStateChange(before: AudioState): void {
    const { state, view } = this;
    this.info.bitDepth = state.bitDepth ?? this.baseBitDepth ?? this.info.bitDepth;
    if (stateLength(before) !== this.length && before.sampleRate !== state.sampleRate) {
      // After resampling, the same times have other frames.
      const ratio = state.sampleRate / before.sampleRate;
      this.setView(Math.floor(view.start * ratio), Math.ceil(view.end * ratio), { silent: true });
    }
    super.onStateChange(before);
  }

  protected override get currentPlacement(): AudioPlacement {
    const { start, end, channels } = this.selection;
    return { selection: { start, end }, cursor: this.cursor, channels };
  }

  protected override changedPlacementKeys(
    selected: AudioPlacement,
    before: AudioState,
  ): (keyof AudioPlacement)[] {
    // After a change of the length, equal frame numbers stand for different places, so undo has to restore them.
    const isResized = stateLength(before) !== this.length;
    const parts: (keyof AudioPlacement)[] = isResized
      ? ['selection', 'cursor']
      : super.changedPlacementKeys(selected, before);
    // Undo only restores which channels are on if the step has changed their number.
    return before.channels.length === this.channelCount ? parts : [...parts, 'channels'];
  }

  protected override applyPlacement(placement: AudioPlacement = {}): void {
    super.applyPlacement(placement);
    const { channels } = placement;
    if (channels)
      this.selection = { ...this.selection, channels: fitChannelFlags(channels, this.channelCount) };
  }
}

/** The active document, if it is an audio file. */
export function activeAudioDocument({ active }: App): AudioDocument | null {
  return active instanceof AudioDocument ? active : null;
}

/** The open audio files, in opening order. */
export function openAudioDocuments({ documents }: App): AudioDocument[] {
  return documents.filter((document) => document instanceof AudioDocument);
}
