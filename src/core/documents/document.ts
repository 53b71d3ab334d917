import type { MixGraph } from '../../engine/mix/graph';
import type { SourceMap } from '../../engine/mix/sources';
import type { App } from '../app';
import type { Command } from '../command';
import type { Emitter } from '../emitter';
import type { IconName } from '../ui/icons';
import type { History } from './history';
import type { Marker } from './markers';

/** What changed in a document. */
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
    /** Another state is shown while a gesture goes on; nothing is recorded. */
    | 'preview'
    /** The live controls of a session's tracks have moved. */
    | 'automation'
    | 'clip-selection'
    /** What the restoration effects have learned about an audio file. */
    | 'noisePrint'
    | 'soundModel';
  /** The history step's name, with kind "edit". */
  label?: string;
  /**
   * With "edit" and "history": the state that was current until then. What is the same object in both has not changed,
   * so views, graphs and followers touch only what differs.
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
  /** One on/off flag a channel. */
  channels?: boolean[];
}

/** The visible frames; fractions are allowed. `amp` is the vertical zoom. */
export interface DocumentView {
  start: number;
  end: number;
  amp?: number;
}

/** Where a document came from and where Save writes it. */
export interface DocumentSource {
  type: 'new' | 'local' | 'ombrix' | 'download' | 'recovered';
  path?: string;
  uid?: string;
  /** Which version of the stored file the document knows: it grows with every write. */
  modified?: number;
}

/** What lists, headers and the status bar tell of a document, whatever its kind. */
export interface DocumentFacts {
  /** The glyph beside the document's name. */
  readonly icon: IconName;
  readonly channels: number;
  /** Bits a sample, 32 for float; 0 when not known. */
  readonly bitDepth: number;
  /** The file format of audio, else the name of the document's kind. Empty when not known. */
  readonly format: string;
  /** What its samples are, in words. The rate goes without saying. */
  readonly sampleType: string;
  /** Of its uncompressed samples, in bytes. Absent: the document has none of its own. */
  readonly size?: number;
}

/** What the App needs of anything it opens. All positions are frames at the document's rate. */
export interface AppDocument extends Emitter<DocumentEvents> {
  readonly id: string;
  readonly kind: string;
  name: string;
  source: DocumentSource;
  readonly facts: DocumentFacts;
  readonly dirty: boolean;
  readonly length: number;
  /** How much a view of the whole document shows, with room behind its end where that helps. */
  readonly fullViewLength: number;
  /** The end that navigation may reach, where it lies behind `length`. */
  readonly extent?: number;
  /** Where playback ends, when there is more to play than `length` tells. */
  readonly playedLength?: number;
  readonly sampleRate: number;
  readonly selection: DocumentSelection;
  readonly hasSelection: boolean;
  readonly cursor: number;
  readonly view: DocumentView;
  /** With a tempo where it has its own: times in bars and beats then go by that. */
  readonly state?: {
    readonly markers: readonly Marker[];
    readonly tempo?: number;
    readonly beatsPerBar?: number;
  };
  readonly history?: History<unknown>;
  readonly savedState?: unknown;
  /** The last save that was asked for, while it goes on. The next one waits for it, and closing too. */
  saving?: Promise<boolean>;
  /** Edits that were made and are still being worked out. Commands that touch the document wait for them. */
  pendingEdit?: Promise<unknown>;
  /** Records a change as a step. False when there is nothing to record. */
  apply?(label: string, state: unknown): boolean | Promise<boolean>;
  /** The same for all of the document, whatever edits are kept to. */
  record?(label: string, state: unknown): boolean;
  rename(name: string): void;
  setCursor(frame: number): void;
  setView(start: number, end: number): void;
  /** Sets the vertical zoom. */
  setAmp?(amp: number): void;
  setSelection(start: number, end: number): void;
}

/** What the editor stage shows for a document. Made once per document, kept until it closes. */
export interface EditorView {
  readonly el: HTMLElement;
  /** Draws what is out of date. Called at most once a display frame, only while on screen. */
  frame(): void;
  /** The view comes on screen, or leaves it; hidden views hold no GPU context. */
  show?(): void;
  hide?(): void;
  layout?(): void;
  focus(): void;
  destroy(): void;
  /** The element that takes the editing keys. */
  readonly surface?: HTMLElement;
  /** Puts the playhead on a frame, also while playing. */
  seek?(frame: number): void;
  /** Adds a marker at the playhead or, with `range`, over the selection. */
  addMarker?(options?: { range?: boolean }): unknown;
  /** Selects the marker alone or, with `add`, beside the others. */
  selectMarker?(id: string | null, options?: { add?: boolean }): void;
  /** Selects these markers and no others. */
  selectMarkers?(ids: Iterable<string>): void;
}

/** What the engine plays: a graph, and the audio behind its clips. */
export interface PlaybackGraph {
  readonly graph: MixGraph;
  readonly sources: SourceMap;
}

/** What the App needs to show, play and edit documents of a kind. */
export interface DocumentKind {
  view?(app: App, document: AppDocument): EditorView;
  /** Answers with the same object as long as nothing sounds different: the engine then has it already. */
  graph?(app: App, document: AppDocument): PlaybackGraph;
  /** Where playback that has come to a frame goes on after an edit. Absent: at the same frame. */
  frameAfterEdit?(frame: number, before: PlaybackGraph, after: PlaybackGraph): number;
  /** Where a loop over the whole document ends. Absent: with the document. */
  loopEnd?(app: App, document: AppDocument): number;
  /** Laid over the registered commands while a document of this kind is active. */
  commands?: Record<string, Partial<Command>>;
  /** The editing tools that it always has. */
  tools?: Iterable<string>;
}
