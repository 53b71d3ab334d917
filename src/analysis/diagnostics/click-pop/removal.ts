import { isNotRecording } from '../../../audio/audio-command';
import type { AudioDocument } from '../../../audio/audio-document';
import type { AudioState } from '../../../audio/state';
import type { App } from '../../../core/app';
import type { FrameSpan } from '../../../core/frame-spans';
import { pluralize } from '../../../core/pluralize';
import { EditedEffect } from '../../../effect-ui/dialog/edited-effect';
import { lastValues, rememberValues } from '../../../effect-ui/presets';
import { clickPopEliminator } from '../../../effects/catalogue/click-repair';
import {
  clickDetectLevel,
  clickExcess,
  clickThresholds,
  createClickClassifier,
  suggestClickLevels,
} from '../../../effects/clicks';
import { eliminatorSearch } from '../../../effects/declick/click-search';
import type { ParamId } from '../../../effects/params';
import { describeRepair, rebuildClicks, repairFoundClicks } from '../found-clicks';
import { InlineJob } from '../inline-job';
import type { DiagnosticProblem } from '../problems';
import { fillGaps } from '../repair';
import { freeCenterBeside, ProblemSelection, zoomToProblem } from '../reveal';
import type { DiagnosticsJob, DiagnosticsRunner } from '../runner';
import { type DiagnosticScanResult, scanDiagnostic } from '../scan';

export type ClickValues = typeof clickPopEliminator.defaults;

export interface ClickScan {
  /** The state that the positions of the clicks refer to. Null after a change that invalidates them. */
  readonly state: AudioState | null;
  /** All detected clicks, regardless of the curves. */
  readonly clicks: readonly DiagnosticProblem[];
  /** The values that were used for the scan. */
  readonly values: ClickValues;
  /** The scanned channels and frames. */
  readonly channels: readonly number[];
  readonly range: FrameSpan;
}

interface Change {
  readonly state: AudioState;
  /** The name of the undo step. */
  readonly label: string;
}

/** The longest selection that is filled as a single click, in frames. */
export const maxFillFrames = 4096;

/** Values that classify detected clicks, and values that need a new scan. */
const curveKeys = /^(level|detect|reject)(Min|Avg|Max)$|^(verify|crackle)$/;
const searchKeys = ['runSize', 'oversample', 'bigPops'] as const;

/** Detects, selects and repairs the clicks of a file. */
export class ClickRemoval {
  readonly app: App;
  readonly document: AudioDocument;
  readonly effect: EditedEffect<ClickValues>;
  readonly job: InlineJob;
  readonly title: string;
  readonly #runner: DiagnosticsRunner | undefined;
  readonly #onChange: () => void;
  readonly #selection = new ProblemSelection();
  scan: ClickScan | null = null;
  /** The clicks above the Detect curve, and the ids of those to repair. */
  list: readonly DiagnosticProblem[] = [];
  chosen: ReadonlySet<string> = new Set();
  /** Clicks that earlier repairs have left, because they look like onsets. Ticked again, they are rebuilt. */
  #left: ReadonlySet<string> = new Set();

  constructor(app: App, document: AudioDocument, onChange: () => void, runner?: DiagnosticsRunner) {
    const def = clickPopEliminator;
    this.app = app;
    this.document = document;
    this.title = def.name.replace(' (process)', '');
    this.effect = new EditedEffect({ app, def, values: lastValues(app.prefs, def), doc: document });
    this.job = new InlineJob(`${this.title} progress`, onChange);
    this.#runner = runner;
    this.#onChange = onChange;
    let before = this.effect.values;
    this.effect.subscribe((values) => {
      const changed = (Object.keys(values) as ParamId<ClickValues>[]).filter(
        (key) => values[key] !== before[key],
      );
      before = values;
      this.#handleChangedValues(changed);
      onChange();
    });
  }

  get canFill(): boolean {
    const { start, end } = this.document.selection;
    return !this.job.running && end > start && end - start <= maxFillFrames;
  }

  /** Changes several values at once. */
  set(changes: Partial<ClickValues>): void {
    this.effect.load({ ...this.effect.values, ...changes });
  }

  choose(ids: Iterable<string>): void {
    this.chosen = new Set(ids);
    this.#onChange();
  }

  /** Shows a click in the editor. */
  goTo(click: DiagnosticProblem): void {
    const place = freeCenterBeside(this.job.el.closest('.dialog'), this.app.currentView?.surface);
    zoomToProblem(this.document, click, place);
    this.#selection.show(this.document, click);
  }

  /** Detects clicks in the selection, or in the whole file. */
  async findClicks(): Promise<void> {
    const { state } = this.document;
    const { values } = this.effect;
    const channels = this.#enabledChannels();
    const result = await this.#scan('clickPop', 'Scanning');
    if (!result) return;
    this.scan = { state, clicks: result.problems, values, channels, range: result.range };
    this.#classify();
    this.job.setCaption(this.#summary());
    this.#onChange();
  }

  /**
   * Measures the levels of the audio, and moves the corners of both curves there. With `all`, also resets the
   * thresholds and finds the clicks.
   */
  async scanLevels(all = false): Promise<void> {
    const result = await this.#scan('levels', 'Measuring the levels of');
    if (!result) return;
    const dbs = result.info.dbs!;
    const levels = suggestClickLevels(dbs);
    if (!levels) {
      const isTooShort = dbs.length === 0;
      this.job.setCaption(
        isTooShort ? 'Too short to measure levels.' : 'The audio is silent: no levels to measure.',
      );
      return;
    }
    this.set({ ...levels, ...(all ? clickThresholds(this.effect.values) : {}) });
    const { levelMax, levelAvg, levelMin } = levels;
    this.job.setCaption(`Levels: maximum ${levelMax} dB, average ${levelAvg} dB, minimum ${levelMin} dB.`);
    if (all) await this.findClicks();
  }

  /** Repairs the chosen clicks, except for those that may be onsets. */
  async repair(): Promise<void> {
    const { scan, document, job, list } = this;
    if (!scan || job.running) return;
    if (document.state !== scan.state) {
      job.setCaption('The file changed since the scan. Scan again before repairing.');
      return;
    }
    const clicks = list.filter(({ id }) => this.chosen.has(id));
    if (clicks.length === 0) return;
    const repaired = await this.#applyChange('Repairing...', (state, part) =>
      this.#repairClicks(state, scan, clicks, part),
    );
    if (!repaired) return;
    const { removed } = repaired;
    rememberValues(this.app.prefs, this.effect.def, this.effect.values);
    const isRemaining = ({ id }: DiagnosticProblem) => !removed.has(id);
    this.scan = { ...scan, state: document.state, clicks: scan.clicks.filter(isRemaining) };
    this.list = list.filter(isRemaining);
    this.chosen = new Set();
    const left = clicks.filter(isRemaining);
    // A second attempt only fails without sound around a click.
    const canRetry = left.some(({ id }) => !this.#left.has(id));
    this.#left = new Set([...this.#left, ...left.map(({ id }) => id)]);
    const unticked = list.length - clicks.length;
    const hint = canRetry ? ' Possible onsets are repaired if you tick them again.' : '';
    const outcome = describeRepair(removed.size, left.length) + hint;
    const text =
      (unticked > 0 ? `${outcome} ${unticked} left unticked.` : outcome) + this.#spectralSelectionNote();
    job.setCaption(text);
    this.app.setStatus(text);
    this.#onChange();
  }

  /** Interpolates the selection from its surroundings. */
  async fillSelection(): Promise<void> {
    if (!this.canFill) return;
    const { start, end } = this.document.selection;
    const channels = this.#enabledChannels();
    const selection = { start, end, channels, level: 0 };
    const isFilled = await this.#applyChange('Filling the selection...', async (state, part) => ({
      state: await fillGaps(state, [selection], part),
      label: 'Fill Single Click',
    }));
    if (!isFilled) return;
    const filled = `Filled ${pluralize(end - start, 'sample')}.${this.#spectralSelectionNote()}`;
    this.job.setCaption(this.scan ? `${filled} Scan again to update the list.` : filled);
    if (this.scan) this.scan = { ...this.scan, state: null };
    this.#onChange();
  }

  close(): void {
    this.job.cancel();
    this.#selection.restore(this.document);
    this.effect.close();
    rememberValues(this.app.prefs, this.effect.def, this.effect.values);
  }

  /** Scans the enabled channels. Returns null if there is no audio, or if the scan was cancelled or has failed. */
  async #scan(effect: string, doing: string): Promise<(DiagnosticScanResult & { range: FrameSpan }) | null> {
    const { document, job } = this;
    const { state } = document;
    if (job.running) return null;
    this.#selection.restore(document);
    const [start, end] = document.editRange();
    if (end <= start) return null;
    const target = document.hasSelection ? 'the selection' : 'the file';
    const { values } = this.effect;
    const enabled = this.#enabledChannels();
    const channels = enabled.map((channel) => state.channels[channel]);
    const working = `${doing} ${target}...`;
    const range = { start, end, rate: state.sampleRate, runner: this.#runner };
    const result = await job.run({ working }, (signal, onProgress) =>
      scanDiagnostic({ effect, values, channels, ...range, signal, onProgress }),
    );
    if (!result) return null;
    const problems = result.problems.map((problem) => ({
      ...problem,
      channels: problem.channels.map((channel) => enabled[channel]),
    }));
    return { ...result, problems, range: [start, end] };
  }

  /** Repairs clicks in the scanned channels. Returns the ids of those that are removed. */
  async #repairClicks(
    state: AudioState,
    { channels, range, values: scanned }: ClickScan,
    clicks: readonly DiagnosticProblem[],
    job: DiagnosticsJob,
  ): Promise<Change & { removed: ReadonlySet<string> }> {
    // The curves may have changed since the scan, but these values determine the length of the clicks.
    const { runSize, oversample, bigPops } = scanned;
    const values = { ...this.effect.values, runSize, oversample, bigPops };
    const part = { ...state, channels: channels.map((channel) => state.channels[channel]) };
    const excess = clickExcess(values);
    const chosen = clicks.map((click) => ({
      ...click,
      level: excess(click),
      channels: click.channels.map((channel) => channels.indexOf(channel)),
    }));
    const parameters = { effect: 'clickPop', values, search: eliminatorSearch(values), range } as const;
    const repaired = await repairFoundClicks(part, chosen, parameters, job);
    const insisted = chosen.filter((click) => this.#left.has(click.id) && !repaired.removed.has(click));
    const rebuilt = await rebuildClicks(repaired.state, insisted, job);
    const removed = new Set([...repaired.removed, ...rebuilt.removed].map(({ id }) => id));
    if (removed.size === 0) return { state, label: '', removed };
    const repairedChannels = state.channels.map(
      (channel, c) => rebuilt.state.channels[channels.indexOf(c)] ?? channel,
    );
    return {
      state: { ...state, channels: repairedChannels },
      label: `Repair ${pluralize(removed.size, 'click')}`,
      removed,
    };
  }

  /**
   * Runs a job that changes the audio, and adds an undo step unless the state stays the same. Returns null if nothing
   * could be changed.
   */
  async #applyChange<Made extends Change>(
    working: string,
    work: (state: AudioState, job: DiagnosticsJob) => Promise<Made>,
  ): Promise<Made | null> {
    const { app, document, job } = this;
    const { state } = document;
    if (!isNotRecording(document, app)) {
      job.setCaption('Clicks can be repaired when the recording has ended.');
      return null;
    }
    const result = await job.run({ working }, (signal, onProgress) =>
      work(state, { runner: this.#runner, signal, onProgress }),
    );
    if (!result) return null;
    if (document.state !== state) {
      job.setCaption('The file changed while repairing. Nothing was changed.');
      return null;
    }
    if (result.state === state) return result;
    if (await document.apply(`${this.title}: ${result.label}`, result.state)) return result;
    job.setCaption('Nothing was changed.');
    return null;
  }

  /** A note for when the change was restricted to a spectral selection. */
  #spectralSelectionNote(): string {
    return this.app.spectral?.selection(this.document) ? ' Only the selected frequencies were changed.' : '';
  }

  #enabledChannels(): number[] {
    const { state, channelMask } = this.document;
    return [...state.channels.keys()].filter((channel) => channelMask?.[channel] ?? true);
  }

  #handleChangedValues(changed: readonly ParamId<ClickValues>[]): void {
    const isCurve = changed.some((key) => curveKeys.test(key));
    if (!this.scan || !(isCurve || searchKeys.some((key) => changed.includes(key)))) return;
    if (isCurve) this.#classify();
    if (!this.job.running) this.job.setCaption(this.#summary());
  }

  /** Updates the listed and the chosen clicks after a change of the curves. */
  #classify(): void {
    const classify = createClickClassifier(this.effect.values);
    const chosen = new Set<string>();
    this.list = this.scan!.clicks.filter(({ id, level, db, core }) => {
      const classification = classify({ strength: level, db: db!, core: core! });
      if (classification === 2) chosen.add(id);
      return classification > 0;
    });
    this.chosen = chosen;
    // These clicks are ticked by the curves, and not by the user.
    this.#left = new Set();
  }

  /** The number of clicks, or the reason why another scan is needed. */
  #summary(): string {
    const { values } = this.effect;
    const scanned = this.scan!.values;
    if (searchKeys.some((key) => values[key] !== scanned[key])) {
      return 'Settings changed: scan again to update the list.';
    }
    const floor = clickDetectLevel(scanned);
    if (clickDetectLevel(values) < floor - 1e-9) {
      return 'The Detect curve is below the last scan: scan again to find weaker clicks.';
    }
    const { length } = this.list;
    if (length === 0) return 'No clicks detected.';
    return `${pluralize(length, 'click')} detected; ${this.chosen.size} above the Reject curve.`;
  }
}
