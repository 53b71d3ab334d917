import type { App } from '../../core/app';
import { failureText } from '../../core/failure-text';
import { pluralize } from '../../core/pluralize';
import { displayPath } from '../../core/storage-place';
import { announce } from '../../core/ui/toast';
import { type BatchExportSettings, normalizeBatchExportSettings } from '../../files/export/batch-settings';
import type { Delivery } from '../batch/delivery';
import { MatchList } from './match-list';
import { type MatchLoudnessSettings, readMatchLoudnessSettings } from './settings';

/** Scans, matches and exports the files of a list, one job at a time, and stores the outcome of the last one. */
export class LoudnessMatching {
  readonly list: MatchList;
  readonly #app: App;
  readonly #delivery: Delivery;
  readonly #onChange: () => void;
  #busy = false;
  #outcome = '';

  constructor(app: App, delivery: Delivery, onChange: () => void) {
    this.#app = app;
    this.#delivery = delivery;
    this.#onChange = onChange;
    this.list = new MatchList(app, onChange);
    app.on('documents', () => this.list.keep((doc) => app.documents.includes(doc)));
  }

  get busy(): boolean {
    return this.#busy;
  }

  get outcome(): string {
    return this.#outcome;
  }

  get settings(): MatchLoudnessSettings {
    return readMatchLoudnessSettings(this.#app.prefs.get('matchLoudness'));
  }

  get exportSettings(): BatchExportSettings {
    const stored = this.#app.prefs.get('matchLoudnessExport');
    return normalizeBatchExportSettings({ suffix: ' (matched)', ...stored });
  }

  scan(): Promise<void> {
    return this.#runExclusively('Scan', async () => {
      await this.list.scan();
      announce('Loudness scan complete');
      return 'Scan complete.';
    });
  }

  /** Matches the open files, or exports matched copies. */
  run(): Promise<void> {
    const { settings } = this;
    return settings.export
      ? this.#runExclusively('Export', () => this.#export(settings))
      : this.#runExclusively('Matching', () => this.#match(settings));
  }

  async #match(settings: MatchLoudnessSettings): Promise<string> {
    const { matched, conflicts, unmeasured } = await this.list.match(settings);
    const outcomes = [
      matched > 0 && `Matched ${pluralize(matched, 'file')} to ${settings.target.toFixed(1)} LUFS.`,
      conflicts > 0 && `${pluralize(conflicts, 'file')} changed meanwhile.`,
      unmeasured > 0 && `${pluralize(unmeasured, 'file')} too quiet or too short to measure.`,
    ].filter(Boolean);
    const outcome = outcomes.join(' ') || 'Nothing needed to change.';
    announce(outcome);
    return outcome;
  }

  async #export(settings: MatchLoudnessSettings): Promise<string | null> {
    const result = await this.list.export(settings, this.exportSettings, this.#delivery);
    if (!result) return null;
    const { exported, unmeasured, dir } = result;
    const matched = `Exported ${pluralize(exported, 'matched file')}${dir ? ` to ${displayPath(dir)}` : ''}.`;
    const others = `${pluralize(unmeasured, 'file')} exported unchanged: too quiet or too short to measure.`;
    const outcome = unmeasured > 0 ? `${matched} ${others}` : matched;
    announce(outcome);
    return outcome;
  }

  /** `action` returns the outcome, or null if it was not started. */
  async #runExclusively(name: string, action: () => Promise<string | null>): Promise<void> {
    if (this.#busy || this.list.entries.length === 0) return;
    this.#busy = true;
    this.#onChange();
    try {
      this.#outcome = (await action()) ?? this.#outcome;
    } catch (error) {
      this.#outcome = `${name} failed: ${failureText(error)}`;
    } finally {
      this.#busy = false;
      this.#onChange();
    }
  }
}
