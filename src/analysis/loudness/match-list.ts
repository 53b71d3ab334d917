import { isNotRecording } from '../../audio/audio-command';
import { AudioDocument } from '../../audio/audio-document';
import { convertChannelCount, fitChannels } from '../../audio/channels';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { runConcurrently } from '../../core/run-concurrently';
import { type LoudnessMeasurement, measureLoudness } from '../../engine/analysis/measure-loudness';
import { type BatchExportSettings, buildEncodeOptions } from '../../files/export/batch-settings';
import type { Delivery } from '../batch/delivery';
import { openExportTarget } from '../batch/export-target';
import { batchOutputNames } from '../batch/output-names';
import { encodeState } from '../batch/process-item';
import { matchLoudness } from './apply';
import { planLoudnessMatch, signedGain } from './plan';
import type { MatchLoudnessSettings } from './settings';

/** An open file in the list. */
export interface MatchEntry {
  readonly id: string;
  readonly doc: AudioDocument;
  readonly status: string;
  /** The last measurement, and the state that was measured. */
  readonly measured: { readonly loudness: LoudnessMeasurement; readonly state: AudioState } | null;
}

/** The last measurement, unless the audio has changed since. Markers and metadata don't affect the loudness. */
export function currentLoudness({ doc, measured }: MatchEntry): LoudnessMeasurement | null {
  const { channels, sampleRate } = doc.state;
  const isCurrent = measured?.state.channels === channels && measured.state.sampleRate === sampleRate;
  return isCurrent ? measured.loudness : null;
}

/** The list of open files to match. Several are processed at a time. */
export class MatchList {
  entries: readonly MatchEntry[] = [];
  readonly #app: App;
  readonly #onChange: () => void;

  constructor(app: App, onChange: () => void) {
    this.#app = app;
    this.#onChange = onChange;
  }

  /** Adds the audio files that are not listed yet. */
  add(documents: readonly AppDocument[]): void {
    const listed = new Set<AppDocument>(this.entries.map(({ doc }) => doc));
    const unlisted = documents.filter((doc) => doc instanceof AudioDocument && !listed.has(doc));
    const added = (unlisted as AudioDocument[]).map((doc) => ({
      id: doc.id,
      doc,
      status: 'Not scanned',
      measured: null,
    }));
    this.#show([...this.entries, ...added]);
  }

  keep(isKept: (doc: AudioDocument) => boolean): void {
    this.#show(this.entries.filter(({ doc }) => isKept(doc)));
  }

  /** Measures the files that have no current measurement. */
  async scan(): Promise<void> {
    await this.#forEachOpenFile(async (doc) => void (await this.#measure(doc)));
  }

  /**
   * Matches the open files. Returns how many were matched. `conflicts` counts those that were edited or recorded into
   * meanwhile and `unmeasured` those without a measurable loudness, both of which stay unchanged.
   */
  async match(
    settings: MatchLoudnessSettings,
  ): Promise<{ matched: number; conflicts: number; unmeasured: number }> {
    let matched = 0;
    let conflicts = 0;
    let unmeasured = 0;
    const match = async (doc: AudioDocument) => {
      const { loudness, state: before } = await this.#measure(doc);
      const plan = planLoudnessMatch(loudness, settings);
      if (plan.action === 'skip') {
        if (!Number.isFinite(loudness.integrated)) unmeasured++;
        this.#update(doc, { status: plan.note });
        return;
      }
      const result = await matchLoudness(before, plan, settings, this.#reporter(doc, 'Processing'));
      if (doc.state !== before || !isNotRecording(doc, this.#app)) {
        conflicts++;
        this.#update(doc, { status: 'Changed meanwhile, so not matched', measured: null });
        return;
      }
      // `apply` would restrict the change to a spectral selection.
      doc.record('Match Loudness', result.state);
      matched++;
      await this.#measure(doc);
      this.#update(doc, { status: result.plan.note || `Gain ${signedGain(result.plan)}` });
    };
    // Saves and exports of these files wait for the match.
    const resolvers = new Map<AudioDocument, () => void>();
    for (const { doc } of this.entries) {
      doc.addPendingWork(new Promise<void>((resolve) => resolvers.set(doc, resolve)));
    }
    try {
      await this.#forEachOpenFile((doc) => match(doc).finally(resolvers.get(doc)));
    } finally {
      for (const resolve of resolvers.values()) resolve();
    }
    return { matched, conflicts, unmeasured };
  }

  /**
   * Exports matched copies, and leaves the open files unchanged. `unmeasured` counts the copies without a measurable
   * loudness, which are not matched. Returns null if there is no target to export to.
   */
  async export(
    settings: MatchLoudnessSettings,
    exportSettings: BatchExportSettings,
    delivery: Delivery,
  ): Promise<{ exported: number; unmeasured: number; dir: string | null } | null> {
    const docs = this.entries.map(({ doc }) => doc);
    const names = batchOutputNames(docs, exportSettings);
    const sources = docs.map(({ source }) => source.path);
    const target = await openExportTarget(this.#app, exportSettings, { names, sources });
    if (!target) return null;
    let exported = 0;
    let unmeasured = 0;
    try {
      await this.#forEachOpenFile(async (doc) => {
        const { loudness, state: measured } = await this.#measure(doc);
        const report = this.#reporter(doc, 'Exporting');
        const state = await fitExportChannels(measured, exportSettings);
        const delivered = state === measured ? loudness : await measureLoudness(state);
        const plan = planLoudnessMatch(delivered, settings);
        const result =
          plan.action === 'skip'
            ? { state, plan }
            : await matchLoudness(state, plan, settings, (done) => report(done / 2));
        const { data, lossNote } = await encodeState(doc, result.state, exportSettings, {
          sourceChannelCount: measured.channels.length,
          onProgress: (done) => report(0.5 + done / 2),
        });
        const name = await target.write(names[docs.indexOf(doc)], data);
        const isMeasured = Number.isFinite(delivered.integrated);
        if (isMeasured) exported++;
        else unmeasured++;
        const unchanged = isMeasured ? 'unchanged' : 'unchanged, too quiet or too short to measure';
        const change = plan.action === 'skip' ? unchanged : signedGain(result.plan);
        this.#update(doc, { status: `Exported ${name} (${change})${lossNote && `. ${lossNote}`}` });
      });
    } finally {
      // After a failure, the files that are finished are delivered all the same.
      await delivery.finish(target, 'Match Loudness.zip');
    }
    return { exported, unmeasured, dir: target.dir };
  }

  /** Calls `work` for each listed file that is still open, several at a time. */
  #forEachOpenFile(work: (doc: AudioDocument) => Promise<void>): Promise<void> {
    const docs = this.entries.map(({ doc }) => doc);
    return runConcurrently(
      docs,
      async (doc) => {
        if (this.#app.documents.includes(doc)) await work(doc);
      },
      { bytesOf: ({ length, channelCount }) => 4 * length * channelCount },
    );
  }

  async #measure(doc: AudioDocument): Promise<{ loudness: LoudnessMeasurement; state: AudioState }> {
    const { state } = doc;
    const entry = this.entries.find((listed) => listed.doc === doc);
    const current = entry && currentLoudness(entry);
    if (current) return { loudness: current, state };
    this.#update(doc, { measured: null });
    const measured = { loudness: await measureLoudness(state, this.#reporter(doc, 'Scanning')), state };
    this.#update(doc, { measured, status: 'Scanned' });
    return measured;
  }

  #reporter(doc: AudioDocument, work: string): (fraction: number) => void {
    this.#update(doc, { status: `${work}...` });
    return (fraction) => this.#update(doc, { status: `${work} ${Math.round(100 * fraction)}%` });
  }

  #update(doc: AudioDocument, change: Partial<MatchEntry>): void {
    this.#show(this.entries.map((entry) => (entry.doc === doc ? { ...entry, ...change } : entry)));
  }

  #show(entries: readonly MatchEntry[]): void {
    this.entries = entries;
    this.#onChange();
  }
}

/**
 * Converts audio to the channels of its exported file, as the writer does. Their number changes the loudness: mono on
 * both sides of a stereo file is 3 LU louder.
 */
async function fitExportChannels(state: AudioState, settings: BatchExportSettings): Promise<AudioState> {
  const { sampleRate, channels } = state;
  const { channels: count } = buildEncodeOptions(settings, { sampleRate, channels: channels.length });
  if (count === channels.length) return state;
  return count === 1 ? convertChannelCount(state, 1) : { ...state, channels: fitChannels(state, count) };
}
