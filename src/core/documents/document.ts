import type { MixGraph } from '../../engine/mix/graph';
import type { SourceMap } from '../../engine/mix/sources';
import type { App } from '../app';
import type { Command } from '../command';
import type { Emitter } from '../emitter';
import type { IconName } from '../ui/icons';
import type { History } from './history';
import type { Marker } from './markers';

/** A change of a document. */
export interface DocumentChange {
  kind:
    | 'edit'
    | 'history'
    | 'selection'
    | 'cursor'
    | 'view'
    | 'rename'
    | 'saved'
    | 'graph'
    /** A gesture in progress shows another state, which is not recorded. */
    | 'preview'
    /** Automation has moved the controls of a session's tracks. */
    | 'automation'
    | 'clip-selection'
    /** A restoration effect has learned a noise print or a sound model from an audio file. */
    | 'noisePrint'
    | 'soundModel';
  /** The history step's name, with kind "edit". */
  label?: string;
  /**
   * With "edit" and "history": the state before. Unchanged parts are the same objects in both states, so that views and
   * graphs only update what differs.
   */
  before?: unknown;
}

export interface DocumentEvents {
  change: [change: DocumentChange];
  /** The App has closed the document. */
  close: [];
}

export interface DocumentSelection {
  start: number;
  end: number;
  /** Whether each channel is enabled. */
  channels?: boolean[];
}

/** The visible frames; fractions are allowed. `amp` is the vertical zoom. */
export interface DocumentView {
  start: number;
  end: number;
  amp?: number;
}

/** The origin of a document, to which Save writes it. */
export interface DocumentSource {
  type: 'new' | 'local' | 'ombrix' | 'download' | 'recovered';
  path?: string;
  uid?: string;
  /** The version of the stored file that the document is based on. It increases with every write. */
  modified?: number;
}

/** The properties that lists, headers and the status bar show of a document of any kind. */
export interface DocumentFacts {
  /** The icon beside the document's name. */
  readonly icon: IconName;
  readonly channels: number;
  /** Bits per sample, 32 for float. 0: unknown. */
  readonly bitDepth: number;
  /** The file format of audio, or the name of the document's kind. Empty: unknown. */
  readonly format: string;
  /** The sample format as text, without the sample rate. */
  readonly sampleType: string;
  /** The uncompressed size in bytes. Absent: the document has no samples of its own. */
  readonly size?: number;
}

/** The interface between the App and its documents. All positions are frames at the document's sample rate. */
export interface AppDocument extends Emitter<DocumentEvents> {
  readonly id: string;
  readonly kind: string;
  name: string;
  source: DocumentSource;
  readonly facts: DocumentFacts;
  readonly dirty: boolean;
  /** Whether closing the document would lose changes. Includes edits that are still being computed. */
  readonly hasUnsavedChanges: boolean;
  readonly length: number;
  /** The length of a view of the whole document, which may extend beyond its end. */
  readonly fullViewLength: number;
  /** The end of navigation, if that is after `length`. */
  readonly extent?: number;
  /** The end of playback, if that is after `length`. */
  readonly playedLength?: number;
  readonly sampleRate: number;
  readonly selection: DocumentSelection;
  readonly hasSelection: boolean;
  readonly cursor: number;
  readonly view: DocumentView;
  /** Contains a tempo if the document has one of its own, which then applies to times in bars and beats. */
  readonly state?: {
    readonly markers: readonly Marker[];
    readonly tempo?: number;
    readonly beatsPerBar?: number;
  };
  readonly history?: History<unknown>;
  readonly savedState?: unknown;
  /** The last requested save, until it ends. The next save and closing wait for it. */
  saving?: Promise<boolean>;
  /** An edit that is still being computed. Commands that depend on the audio wait for it. */
  pendingEdit?: Promise<unknown>;
  /** Records an edit as a history step. False: there is nothing to record. */
  apply?(label: string, state: unknown): boolean | Promise<boolean>;
  /** Records a step without the filters that confine edits to a part of the document. */
  record?(label: string, state: unknown): boolean;
  rename(name: string): void;
  setCursor(frame: number): void;
  setView(start: number, end: number): void;
  /** Sets the vertical zoom. */
  setAmp?(amp: number): void;
  setSelection(start: number, end: number): void;
}

/** The editor of a document. Created once per document and kept until that closes. */
export interface EditorView {
  readonly el: HTMLElement;
  /** Draws what has changed. Called at most once per display frame, and only while the editor is visible. */
  frame(): void;
  /** Called when the view becomes visible or hidden. Hidden views release their GPU context. */
  show?(): void;
  hide?(): void;
  layout?(): void;
  focus(): void;
  destroy(): void;
  /** The element that receives the editing keys. */
  readonly surface?: HTMLElement;
  /** Moves the playhead to a frame, also during playback. */
  seek?(frame: number): void;
  /** Adds a marker at the playhead or, with `range`, over the selection. */
  addMarker?(options?: { range?: boolean }): unknown;
  /** Selects a single marker or, with `add`, adds it to the selection. */
  selectMarker?(id: string | null, options?: { add?: boolean }): void;
  /** Selects these markers and no others. */
  selectMarkers?(ids: Iterable<string>): void;
}

/** The input of the engine: a mix graph, and the audio sources of its clips. */
export interface PlaybackGraph {
  readonly graph: MixGraph;
  readonly sources: SourceMap;
}

/** The behaviour of a kind of document: its view, its playback and its commands. */
export interface DocumentKind {
  view?(app: App, document: AppDocument): EditorView;
  /** Returns the same object until something audible changes, so that the engine is not updated needlessly. */
  graph?(app: App, document: AppDocument): PlaybackGraph;
  /** Maps the playback position to the same audio after an edit. Absent: the position stays. */
  frameAfterEdit?(frame: number, before: PlaybackGraph, after: PlaybackGraph): number;
  /** The end of a loop over the whole document. Absent: the end of the document. */
  loopEnd?(app: App, document: AppDocument): number;
  /** Overrides of the registered commands while a document of this kind is active. */
  commands?: Record<string, Partial<Command>>;
  /** The editing tools that are always available. */
  tools?: Iterable<string>;
}
