import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { CommandArguments } from '../../core/command';
import { sameRoute, straightRoute } from '../../effects/channel-route';
import { activeRackSlots } from '../../effects/rack/rack';
import { followHistorySteps } from '../history-steps';
import { batchCommands } from './batch-commands';
import type { CommandAction, EffectAction, FavoriteStep } from './favorite';

type Range = readonly [start: number, end: number];

/** How a file was just before a command ran on it. */
interface Before {
  readonly id: string;
  readonly args?: CommandArguments;
  readonly document: AudioDocument;
  readonly range: Range;
  readonly length: number;
  readonly state: AudioState;
}

/** What steps alone cannot repeat: a rack with levels of its own, and edits of selected frequencies. */
type Missed = 'rack' | 'frequencies';

interface RecordedStep {
  readonly step: FavoriteStep;
  /** What was selected after it. */
  readonly left: Range;
  /** Whether the user took it back. */
  undone: boolean;
}

/** Notes the effects and edits that the user makes, so that they can be made again. */
export class FavoriteRecorder {
  #steps: RecordedStep[] | null = null;
  /** The steps that brought a file to a state. */
  #madeBy = new WeakMap<AudioState, RecordedStep[]>();
  /** What was selected when recording began. */
  #first: Range | null = null;
  #before: Before | null = null;
  #missed = new Set<Missed>();
  readonly #app: App;

  constructor(app: App) {
    this.#app = app;
    app.commands.watch({
      before: (id, args) => this.#notice(id, args),
      after: (id) => this.#takeCommand(id),
    });
    app.on('fx-applied', ({ effect, values, doc, before, route }) => {
      const noted = this.#before?.document === doc ? this.#before : null;
      // Without a selection, the effect tells nothing of where the cursor was.
      const range = before[1] > before[0] ? before : (noted?.range ?? selectionOf(doc));
      const map = sameRoute(route ?? straightRoute, straightRoute) ? {} : { route: route! };
      this.#add(doc, { type: 'effect', effect, values: { ...values }, ...map }, range, (noted ?? doc).length);
    });
    followHistorySteps(app, (_document, from, to, back) => {
      const steps = this.#madeBy.get(back ? from : to);
      if (!steps) return;
      for (const recorded of steps) recorded.undone = back;
      app.emit('favorites');
    });
    app.on('rack-applied', (doc, rack) => {
      if (rack.mix < 1 || rack.input !== 0 || rack.output !== 0) {
        this.#missed.add('rack');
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
    return this.#steps !== null;
  }

  get steps(): readonly FavoriteStep[] {
    return this.#standing.map(({ step }) => step);
  }

  get #standing(): readonly RecordedStep[] {
    return (this.#steps ?? []).filter(({ undone }) => !undone);
  }

  /** What was done since the start and is in none of the steps. */
  get missed(): ReadonlySet<Missed> {
    return this.#missed;
  }

  start(): void {
    this.#missed.clear();
    const document = activeAudioDocument(this.#app);
    this.#steps = [];
    this.#first = document && selectionOf(document);
  }

  stop(): readonly FavoriteStep[] {
    const { steps } = this;
    this.#steps = null;
    this.#madeBy = new WeakMap();
    this.#before = null;
    return steps;
  }

  #notice(id: string, args?: CommandArguments): void {
    const document = this.recording ? activeAudioDocument(this.#app) : null;
    const { length = 0, state } = document ?? {};
    this.#before = document && { id, args, document, range: selectionOf(document), length, state: state! };
  }

  #takeCommand(id: string): void {
    const before = this.#before;
    if (before?.id !== id) return;
    // Not all that is applied comes from a command, and then the file may be another one by now.
    this.#before = null;
    if (!batchCommands.has(id)) return;
    if (this.#app.commands.get(id)?.effectCommand || before.document.state === before.state) return;
    const { document, length, range } = before;
    const seconds = (document.length - length) / document.sampleRate;
    const args = id === 'edit.insertSilence' ? { seconds } : before.args && { ...before.args };
    this.#add(document, { type: 'command', command: id, ...(args ? { args } : {}) }, range, length);
  }

  #add(document: AudioDocument, action: EffectAction | CommandAction, range: Range, length: number): void {
    if (!this.#steps) return;
    // Steps know nothing of frequencies: to delete some would delete the whole range from the next file.
    if (this.#app.spectral?.selection(document)) {
      this.#missed.add('frequencies');
      return;
    }
    const [start, end] = range;
    // A step that stays where the last one was goes along with whatever is selected later.
    const last = this.#standing.at(-1)?.left ?? this.#first;
    const stays = last?.[0] === start && last[1] === end;
    const select = stays
      ? null
      : ({ start, end, length, rate: document.sampleRate, mode: 'relative' } as const);
    const channels = document.channelMask;
    const step = { ...action, ...(channels ? { channels } : {}), select };
    const recorded = { step, left: selectionOf(document), undone: false };
    this.#steps.push(recorded);
    this.#madeBy.set(document.state, [...(this.#madeBy.get(document.state) ?? []), recorded]);
    this.#app.emit('favorites');
  }
}

function selectionOf({ selection, hasSelection, cursor }: AudioDocument): Range {
  return hasSelection ? [selection.start, selection.end] : [cursor, cursor];
}

declare module '../../core/services' {
  interface AppEvents {
    /** Recording a favorite began, took a step or ended. */
    favorites: [];
  }
}
