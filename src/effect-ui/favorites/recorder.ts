import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { CommandArguments } from '../../core/command';
import { identityRoute } from '../../effects/channel-route';
import { activeRackSlots } from '../../effects/rack/rack';
import { sameRoute } from '../../engine/mix/chain';
import { watchHistorySteps } from '../history-steps';
import { batchCommands } from './batch-commands';
import type { CommandAction, EffectAction, FavoriteStep } from './favorite';

type Range = readonly [start: number, end: number];

/** The state of a file just before a command ran on it. */
interface CommandContext {
  readonly id: string;
  readonly args?: CommandArguments;
  readonly document: AudioDocument;
  readonly range: Range;
  readonly length: number;
  readonly state: AudioState;
}

/** A change of a file during the recording of a favorite. */
export interface RecordedChange {
  readonly name: string;
  /** The steps that repeat the change. Empty if a favorite can't repeat it. */
  readonly steps: readonly FavoriteStep[];
  /**
   * A reason for missing steps that needs an explanation: the rack had its own levels, or there was a spectral
   * selection.
   */
  readonly reason?: 'rack' | 'frequencies';
}

/** A mutable change, which can be undone or get steps. */
interface Change extends RecordedChange {
  steps: FavoriteStep[];
  reason?: RecordedChange['reason'];
  /** The selection after the change. */
  selectionAfter: Range | null;
  undone: boolean;
}

/** Records the effects and edits of the user as steps of a favorite. */
export class FavoriteRecorder {
  #changes: Change[] | null = null;
  /** The changes by the state that they resulted in. */
  #changeByState = new WeakMap<AudioState, Change>();
  /** The selection at the start of the recording. */
  #initialSelection: Range | null = null;
  #context: CommandContext | null = null;
  readonly #app: App;

  constructor(app: App) {
    this.#app = app;
    app.commands.watch({
      before: (id, args) => this.#captureContext(id, args),
      after: (id) => this.#recordCommand(id),
    });
    app.on('fx-applied', ({ effect, values, doc, before, route }) => {
      const context = this.#context?.document === doc ? this.#context : null;
      // Without a selection, the event doesn't contain the cursor.
      const range = before[1] > before[0] ? before : (context?.range ?? selectionOf(doc));
      const map = sameRoute(route ?? identityRoute, identityRoute) ? {} : { route: route! };
      this.#add(
        doc,
        { type: 'effect', effect, values: { ...values }, ...map },
        range,
        (context ?? doc).length,
      );
    });
    app.on('manual-edit', (doc, action, range) => {
      const [start, end] = doc.editRange();
      const isSelected = range[0] === start && range[1] === end;
      // When the favorite is applied, this range stays selected.
      this.#add(
        doc,
        action,
        isSelected ? selectionOf(doc) : range,
        doc.length,
        isSelected ? undefined : range,
      );
    });
    watchHistorySteps(app, ({ history }, from, to, back) => {
      if (!this.recording) return;
      const known = this.#changeByState.get(back ? from : to);
      if (known) {
        known.undone = back;
        app.emit('favorites');
      } else if (!back && changesSound(from, to)) {
        this.#changeOf(to, history.entries[history.index].label);
      }
    });
    app.on('rack-applied', (doc, rack) => {
      if (!this.recording) return;
      if (rack.mix < 1 || rack.input !== 0 || rack.output !== 0) {
        this.#changeOf(doc.state).reason = 'rack';
        return;
      }
      const { length } = doc;
      const range: Range = rack.process === 'file' ? [0, length] : selectionOf(doc);
      for (const { slot, definition } of activeRackSlots(rack)) {
        if (definition.measureOnly) continue;
        this.#add(doc, { type: 'effect', effect: slot.effect, values: { ...slot.values } }, range, length);
      }
    });
  }

  get recording(): boolean {
    return this.#changes !== null;
  }

  /** The changes since the start that are not undone. */
  get appliedChanges(): readonly Change[] {
    return (this.#changes ?? []).filter(({ undone }) => !undone);
  }

  start(): void {
    const document = activeAudioDocument(this.#app);
    this.#changes = [];
    this.#initialSelection = document && selectionOf(document);
  }

  stop(): readonly RecordedChange[] {
    const { appliedChanges } = this;
    this.#changes = null;
    this.#changeByState = new WeakMap();
    this.#context = null;
    return appliedChanges;
  }

  #captureContext(id: string, args?: CommandArguments): void {
    const document = this.recording ? activeAudioDocument(this.#app) : null;
    const { length = 0, state } = document ?? {};
    this.#context = document && { id, args, document, range: selectionOf(document), length, state: state! };
  }

  #recordCommand(id: string): void {
    const context = this.#context;
    if (context?.id !== id) return;
    // Effects can also be applied without a command, and then this context would belong to another change.
    this.#context = null;
    if (!batchCommands.has(id)) return;
    if (this.#app.commands.get(id)?.effectCommand || context.document.state === context.state) return;
    const { document, length, range } = context;
    const seconds = (document.length - length) / document.sampleRate;
    const args = id === 'edit.insertSilence' ? { seconds } : context.args && { ...context.args };
    this.#add(document, { type: 'command', command: id, ...(args ? { args } : {}) }, range, length);
  }

  #add(
    document: AudioDocument,
    action: EffectAction | CommandAction,
    range: Range,
    length: number,
    selectionAfter = selectionOf(document),
  ): void {
    if (!this.#changes) return;
    const change = this.#changeOf(document.state);
    // Steps have no spectral selection: applied to another file, they would process all frequencies.
    if (this.#app.spectral?.selection(document)) {
      change.reason = 'frequencies';
      return;
    }
    const [start, end] = range;
    // A step with the same selection as the previous one applies to whatever is selected then.
    const last =
      this.appliedChanges.findLast(({ selectionAfter }) => selectionAfter)?.selectionAfter ??
      this.#initialSelection;
    const isUnchanged = last?.[0] === start && last[1] === end;
    const select = isUnchanged
      ? null
      : ({ start, end, length, rate: document.sampleRate, mode: 'relative' } as const);
    const channels = document.channelMask;
    change.steps.push({ ...action, ...(channels ? { channels } : {}), select });
    change.selectionAfter = selectionAfter;
    this.#app.emit('favorites');
  }

  /** Returns the change that resulted in a state, or creates it. */
  #changeOf(state: AudioState, name = ''): Change {
    const known = this.#changeByState.get(state);
    if (known) return known;
    const change: Change = { name, steps: [], selectionAfter: null, undone: false };
    this.#changes?.push(change);
    this.#changeByState.set(state, change);
    return change;
  }
}

function changesSound(from: AudioState, to: AudioState): boolean {
  return from.channels !== to.channels || from.sampleRate !== to.sampleRate;
}

function selectionOf({ selection, hasSelection, cursor }: AudioDocument): Range {
  return hasSelection ? [selection.start, selection.end] : [cursor, cursor];
}

declare module '../../core/services' {
  interface AppEvents {
    /** The recording of a favorite has started, ended or got a step. */
    favorites: [];
  }
}
