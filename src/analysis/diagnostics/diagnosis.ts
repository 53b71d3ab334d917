import { isNotRecording } from '../../audio/audio-command';
import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { formatDb } from '../../core/decibels';
import type { EditPlacement } from '../../core/documents/timeline-document';
import { pluralize } from '../../core/pluralize';
import { EditedEffect } from '../../effect-ui/dialog/edited-effect';
import { declipper } from '../../effects/catalogue/declipper';
import { normalizeValues } from '../../effects/values';
import {
  chosenDiagnostic,
  type Diagnostic,
  diagnosticEffect,
  diagnosticsList,
  storeDiagnostic,
  storedValues,
} from './diagnostic-list';
import { describeRepair } from './found-clicks';
import type { InlineJob } from './inline-job';
import { type DiagnosticProblem, frameAfterRemoval } from './problems';
import { actOnProblems, type FoundProblems, markFound } from './results';
import { isProblemVisible, ProblemSelection, zoomToProblem } from './reveal';
import { scanDiagnostic } from './scan';

const fileChanged = 'The file changed. Scan again to update the list.';

/**
 * The chosen diagnostic, the results of its last scan, and the actions on them. The caption of the job shows the
 * outcome of each.
 */
export class Diagnosis {
  readonly #app: App;
  readonly #job: InlineJob;
  readonly #onChange: () => void;
  #diagnostic: Diagnostic;
  #effect: EditedEffect;
  #found: FoundProblems | null = null;
  /** Whether the file is being changed by an action, which keeps the results. */
  #applying = false;
  readonly #selection = new ProblemSelection();

  /** `onChange` is called when the results change. */
  constructor(app: App, job: InlineJob, onChange: () => void) {
    this.#app = app;
    this.#job = job;
    this.#onChange = onChange;
    this.#diagnostic = chosenDiagnostic(app.prefs);
    this.#effect = this.#createEffect();
    app.on('active', () => {
      if (!job.running) job.setCaption('');
    });
    app.on('documents', () => {
      if (this.#found && !app.documents.includes(this.#found.document)) this.#found = null;
    });
    app.on('doc-change', (document) => this.#discardOutdated(document));
  }

  get diagnostic(): Diagnostic {
    return this.#diagnostic;
  }

  /** The settings of the scan. */
  get effect(): EditedEffect {
    return this.#effect;
  }

  /** The results of the active file. */
  get results(): FoundProblems | null {
    return this.#found && this.#found.document === this.#app.active ? this.#found : null;
  }

  /**
   * The gain in dB that a repair of clipping also applies to the scanned range. Restored peaks may need more headroom.
   */
  get gain(): number {
    if (this.#diagnostic.id !== 'declipper') return 0;
    const { gain } = normalizeValues(declipper, (this.#found ?? this.#effect).values);
    return Math.min(0, gain - (this.#found?.levelChange ?? 0));
  }

  /** Switches to another diagnostic. */
  choose(id: string): void {
    this.#diagnostic = diagnosticsList.find((each) => each.id === id)!;
    this.#effect = this.#createEffect();
    storeDiagnostic(this.#app.prefs, this.#diagnostic, this.#effect.values);
    this.#found = null;
    this.#job.setCaption('');
    this.#onChange();
  }

  /** Scans the selection or the whole of the active file. Returns whether there are new results. */
  async scan(ofSelection: boolean): Promise<boolean> {
    const document = activeAudioDocument(this.#app);
    if (!document || this.#job.running) return false;
    this.#selection.restore(document, { ifAny: ofSelection });
    const isPart = ofSelection && document.hasSelection;
    const { start, end } = isPart ? document.selection : { start: 0, end: document.length };
    if (end <= start) return false;
    const { state } = document;
    const diagnostic = this.#diagnostic;
    const { values } = this.#effect;
    const texts = {
      working: `Scanning ${isPart ? 'the selection' : document.name}...`,
      cancelled: 'Scan cancelled.',
      failed: 'Scan failed',
    };
    const result = await this.#runOn(document, texts, (signal, onProgress) => {
      const { channels, sampleRate: rate } = state;
      const range = { channels, rate, start, end };
      return scanDiagnostic({ effect: diagnostic.id, values, ...range, signal, onProgress });
    });
    if (!result) return false;
    if (document.state !== state) {
      this.#report(document, fileChanged);
      return false;
    }
    const { length } = result.problems;
    this.#found = { ...result, document, state, diagnostic, values, range: [start, end], count: length };
    const { noun } = diagnostic;
    this.#report(document, length > 0 ? `${pluralize(length, noun)} found.` : `No ${noun}s found.`);
    this.#onChange();
    return true;
  }

  /**
   * Repairs, deletes or marks some of the results. `picked`: whether they were selected one by one. Returns whether the
   * file has changed.
   */
  async applyAction(chosen: readonly DiagnosticProblem[], picked = false): Promise<boolean> {
    const results = this.#currentResults();
    if (!results || chosen.length === 0) return false;
    const { document, diagnostic } = results;
    this.#selection.restore(document);
    const { action, noun } = diagnostic;
    const describeAction = (count: number) => `${action} ${pluralize(count, noun)}`;
    const changed = await this.#runOn(
      document,
      { working: `${describeAction(chosen.length)}...` },
      (signal, onProgress) => actOnProblems(results, chosen, { signal, onProgress, picked }),
    );
    if (!changed) return false;
    const unrepaired = changed.unrepaired?.length ?? 0;
    const done = chosen.length - unrepaired;
    if (done === 0) {
      this.#report(document, describeRepair(done, unrepaired));
      return false;
    }
    if (!this.#apply(results, changed, describeAction(done))) return false;
    const change = (changed.levelChange ?? 0) - (results.levelChange ?? 0);
    const levelChange = change ? ` The scanned range was changed by ${formatDb(change)}.` : '';
    const outcome =
      unrepaired > 0 ? describeRepair(done, unrepaired) : `${describeAction(done)}: done.${levelChange}`;
    this.#report(document, outcome);
    return true;
  }

  /** Adds a range marker for each of some results. Returns whether the file has changed. */
  mark(chosen: readonly DiagnosticProblem[]): boolean {
    const results = this.#currentResults();
    if (!results) return false;
    const { noun } = results.diagnostic;
    const marked = markFound(results, chosen, noun[0].toUpperCase() + noun.slice(1));
    if (!this.#apply(results, marked, `Mark ${pluralize(chosen.length, noun)}`)) return false;
    this.#job.setCaption(`${pluralize(chosen.length, 'marker')} added.`);
    return true;
  }

  /** Shows a result in the editor. */
  show(result: DiagnosticProblem): void {
    const { document } = this.results!;
    if (!isProblemVisible(document, result)) zoomToProblem(document, result);
    this.#selection.show(document, result);
  }

  /** Deselects a shown click. Otherwise playback and effects would get only its few samples. */
  deselectClick(): void {
    const document = activeAudioDocument(this.#app);
    if (document) this.#selection.restoreIfShort(document);
  }

  #createEffect(): EditedEffect {
    const { prefs } = this.#app;
    const diagnostic = this.#diagnostic;
    const values = storedValues(prefs, diagnostic);
    const effect = new EditedEffect({ app: this.#app, def: diagnosticEffect(diagnostic), values });
    effect.subscribe((changed) => storeDiagnostic(prefs, diagnostic, changed));
    return effect;
  }

  /** Runs a job on a file. Closing the file cancels it. */
  async #runOn<Result>(
    document: AudioDocument,
    ...job: Parameters<typeof InlineJob.prototype.run<Result>>
  ): Promise<Result | null> {
    const unsubscribe = this.#app.on('documents', () => {
      if (!this.#app.documents.includes(document)) this.#job.cancel();
    });
    try {
      return await this.#job.run(...job);
    } finally {
      unsubscribe();
    }
  }

  /** Shows the outcome of a job, unless another file is active by now. */
  #report(document: AudioDocument, outcome: string): void {
    this.#job.setCaption(document === this.#app.active ? outcome : '');
  }

  /** Discards the results if the file was changed by anything but an action on them. */
  #discardOutdated(document: unknown): void {
    const { results } = this;
    if (!results || results.document !== document || results.state === results.document.state) return;
    if (this.#applying) return;
    this.#found = null;
    this.#job.setCaption(fileChanged);
    this.#onChange();
  }

  /** Returns the results if they can be acted on. Otherwise shows why not, and returns null. */
  #currentResults(): FoundProblems | null {
    const { results } = this;
    const job = this.#job;
    if (!results || job.running) return null;
    if (!isNotRecording(results.document, this.#app))
      job.setCaption('Results can be acted on when the recording has ended.');
    else if (results.document.state === results.state) return results;
    else job.setCaption('The file changed since the scan. Scan again before acting on the results.');
    return null;
  }

  /** Records the new state of the file, and keeps the updated results. */
  #apply(before: FoundProblems, after: FoundProblems, action: string): boolean {
    const { document } = before;
    if (document.state !== before.state) {
      this.#job.setCaption('The file changed while working. Nothing was changed.');
      return false;
    }
    this.#applying = true;
    try {
      const label = `${diagnosticEffect(before.diagnostic).name}: ${action}`;
      // `apply` would restrict the change to a spectral selection.
      if (!document.record(label, after.state, placementAfter(document, after))) {
        this.#job.setCaption('Nothing was changed.');
        return false;
      }
    } finally {
      this.#applying = false;
    }
    this.#found = { ...after, state: document.state };
    this.#onChange();
    return true;
  }
}

/** Moves selection and cursor along with the sound when silences before them are deleted. */
function placementAfter(
  { selection, cursor }: AudioDocument,
  { removed = [] }: FoundProblems,
): EditPlacement {
  const moved = (frame: number) => frameAfterRemoval(frame, removed);
  return { selection: { start: moved(selection.start), end: moved(selection.end) }, cursor: moved(cursor) };
}
