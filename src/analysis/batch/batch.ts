import type { App } from '../../core/app';
import { pluralize } from '../../core/pluralize';
import { announce } from '../../core/ui/toast';
import type { Favorite } from '../../effect-ui/favorites/favorite';
import { listFavorites } from '../../effect-ui/favorites/store';
import { type BatchExportSettings, normalizeBatchExportSettings } from '../../files/export/batch-settings';
import type { Delivery } from './delivery';
import { addBatchItems, type BatchItem, type BatchSource, removeBatchItems, resetBatchItems } from './items';
import { favoriteBatchProblem } from './run-favorite';

interface BatchEvents {
  /** The list has changed, or a run has started or ended. */
  onChange(): void;
  /** The progress of files within a run has changed. */
  onProgress(): void;
}

/** Downloads only start at the end of a run, so leaving the page would lose the finished files, too. */
const confirmLeaving = (event: Event) => event.preventDefault();

/** A list of files, and the run that applies a favorite to them and writes each as a new one. */
export class Batch {
  readonly #app: App;
  readonly #delivery: Delivery;
  readonly #events: BatchEvents;
  #items: readonly BatchItem[] = [];
  /** Not null from the start of a run until its files are delivered. Only one run at a time. */
  #abortController: AbortController | null = null;
  #outcome = '';

  constructor(app: App, delivery: Delivery, events: BatchEvents) {
    this.#app = app;
    this.#delivery = delivery;
    this.#events = events;
    app.on('documents', () => this.#removeClosedFiles());
  }

  get items(): readonly BatchItem[] {
    return this.#items;
  }

  /** Whether a run is under way. The list can't be changed meanwhile. */
  get running(): boolean {
    return this.#abortController !== null;
  }

  get settings(): BatchExportSettings {
    return normalizeBatchExportSettings(this.#app.prefs.get('batchExport'));
  }

  /** The favorite to apply. Null: only convert. */
  get favorite(): Favorite | null {
    return listFavorites(this.#app.prefs).find(({ id }) => id === this.settings.favorite) ?? null;
  }

  /** The progress of the run or, as long as processed files are listed, the outcome of the last one. */
  get summary(): string {
    const { length } = this.#items;
    if (this.running) {
      const done = this.#items.filter(({ status }) => status === 'done').length;
      return `${done} of ${pluralize(length, 'file')} processed`;
    }
    if (this.#items.some(({ status }) => status !== 'ready')) return this.#outcome;
    return length > 0 ? `${pluralize(length, 'file')} ready` : '';
  }

  change(changes: Partial<BatchExportSettings>): void {
    const { prefs } = this.#app;
    prefs.set('batchExport', { ...prefs.get('batchExport'), ...changes });
  }

  add(sources: readonly BatchSource[]): void {
    if (this.running || sources.length === 0) return;
    const { items, added } = addBatchItems(this.#items, sources);
    if (added > 0) announce(`${pluralize(added, 'file')} added`);
    else this.#app.notify('Those files are already in the list.');
    this.#setItems(items);
  }

  remove(ids: ReadonlySet<string>): void {
    if (this.running || ids.size === 0) return;
    const remaining = removeBatchItems(this.#items, ids);
    announce(`${pluralize(this.#items.length - remaining.length, 'file')} removed`);
    this.#setItems(remaining);
  }

  clear(): void {
    if (this.running) return;
    announce('List cleared');
    this.#setItems([]);
  }

  async run(): Promise<void> {
    if (this.running || this.#items.length === 0) return;
    const { favorite, settings } = this;
    const problem = favoriteBatchProblem(favorite);
    if (problem) {
      this.#app.notify(`${favorite!.name}: ${problem}`, { error: true });
      return;
    }
    const { signal } = (this.#abortController = new AbortController());
    this.#setItems(resetBatchItems(this.#items));
    addEventListener('beforeunload', confirmLeaving);
    try {
      const { processAll } = await import('./process-all');
      const outcome = await processAll(this.#app, this.#items, {
        ...{ favorite, settings, signal },
        delivery: this.#delivery,
        onUpdate: (items) => {
          this.#items = items;
          this.#events.onProgress();
        },
      });
      this.#outcome = outcome ?? '';
    } finally {
      removeEventListener('beforeunload', confirmLeaving);
      this.#abortController = null;
      this.#events.onChange();
    }
  }

  cancel(): void {
    this.#abortController?.abort();
  }

  #setItems(items: readonly BatchItem[]): void {
    this.#items = items;
    this.#events.onChange();
  }

  /** Removes closed files. Ranges of them stay, and can still be processed. */
  #removeClosedFiles(): void {
    const { documents } = this.#app;
    const remaining = this.#items.filter(
      ({ source }) => source.type !== 'doc' || documents.includes(source.doc),
    );
    if (!this.running && remaining.length < this.#items.length) this.#setItems(remaining);
  }
}
