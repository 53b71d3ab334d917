import type { App } from '../../core/app';
import { isCancellation, UserError } from '../../core/command';
import type { SessionDocument } from '../../session/document';
import { replaceClips } from '../../session/edits/clips';
import { type DerivedRemix, isEditedRender, isMissingEdit, type PoolSource } from '../../session/pool';
import { findClip } from '../../session/queries';
import type { Clip } from '../../session/records';
import type { MusicAnalysis } from '../../session/remix/analysis';
import { remixClip, splitRemixedClips, unremixClips } from '../../session/remix/edits';
import { alignJoins } from '../../session/remix/joins';
import { isMusicCut, type RemixPlan, type RemixSegments, segmentsLength } from '../../session/remix/plan';
import { renderRemix } from '../../session/remix/render';
import {
  isRemixed,
  type RemixSettings,
  remixCrossfadeSeconds,
  remixSettings,
  remixSourceKey,
  remixSpan,
} from '../../session/remix/settings';
import { keptRenderNotice } from '../renders/stretcher';
import { reportProgress } from '../report-progress';
import { analyzeInThread, planInThread } from './music-thread';

/** The analysis of a source, shared by all callers. */
interface AnalysisEntry {
  /** The analysed channels. If the source has others, it is analysed again. */
  readonly ref: PoolSource['channels'];
  readonly promise: Promise<MusicAnalysis>;
  readonly listeners: Set<(fraction: number) => void>;
  result: MusicAnalysis | null;
  progress: number;
}

const remixers = new WeakMap<SessionDocument, ClipRemixer>();

/** The remixer of a session, created lazily. */
export function clipRemixer(app: App, session: SessionDocument): ClipRemixer {
  let remixer = remixers.get(session);
  if (!remixer) remixers.set(session, (remixer = new ClipRemixer(app, session)));
  return remixer;
}

/**
 * Changes the length of music by rearranging it. Each source is analysed once. Remixes share the audio of their source
 * except for the joins, so they need no rendering time.
 */
export class ClipRemixer {
  readonly #app: App;
  readonly #session: SessionDocument;
  readonly #analyses = new Map<string, AnalysisEntry>();
  /** Remixes that don't follow their original, and about which the user was notified. */
  readonly #notified = new Set<string>();
  #abortController = new AbortController();

  constructor(app: App, session: SessionDocument) {
    this.#app = app;
    this.#session = session;
    session.on('close', () => this.cancel());
  }

  /** The analysis of a source, if it is finished and up to date. */
  analysisOf(sourceId: string): MusicAnalysis | null {
    const entry = this.#analyses.get(sourceId);
    return entry?.ref === this.#session.pool.get(sourceId)?.channels ? (entry?.result ?? null) : null;
  }

  /** Analyses a source, or waits for the analysis under way. */
  async analysis(
    sourceId: string,
    { onProgress }: { onProgress?: (fraction: number) => void } = {},
  ): Promise<MusicAnalysis> {
    const source = this.#findMusic(sourceId);
    let entry = this.#analyses.get(sourceId);
    if (entry?.ref !== source.channels) this.#analyses.set(sourceId, (entry = this.#analyse(source)));
    if (!onProgress) return entry.promise;
    onProgress(entry.progress);
    entry.listeners.add(onProgress);
    try {
      return await entry.promise;
    } finally {
      entry.listeners.delete(onProgress);
    }
  }

  /** Analyses the sources of remixed clips in advance, one after another. */
  async prepare(): Promise<void> {
    const remixed = this.#session.state.clips.filter(isRemixed);
    for (const sourceId of new Set(remixed.map((clip) => remixSpan(clip).sourceId))) {
      if (this.#session.sourceLength(sourceId) === 0) continue;
      try {
        await this.analysis(sourceId);
      } catch (error) {
        if (isCancellation(error)) return;
        // The next request repeats the analysis and reports the failure.
      }
    }
  }

  settingsFor(clip: Clip, patch: Partial<RemixSettings> = {}): RemixSettings {
    return remixSettings(clip, patch, this.#session.sampleRate);
  }

  planFor(clip: Clip, settings: RemixSettings, analysis: MusicAnalysis): Promise<RemixPlan> {
    const { offset: start } = remixSpan(clip);
    const { beatsPerBar } = this.#session.state;
    return planInThread(analysis, { ...settings, start, beatsPerBar: beatsPerBar || 4 });
  }

  /** Remixes a clip, as one undo step. Returns null if it was edited or deleted in the meantime. */
  async remix(label: string, clipId: string, patch: Partial<RemixSettings>): Promise<RemixPlan | null> {
    const session = this.#session;
    const sourceOf = () => {
      const clip = findClip(session.state, clipId);
      return clip && remixSpan(clip).sourceId;
    };
    const sourceId = sourceOf();
    if (!sourceId) return null;
    const analysis = await this.analysis(sourceId);
    const clip = findClip(session.state, clipId);
    if (!clip || sourceOf() !== sourceId) return null;
    const settings = this.settingsFor(clip, patch);
    const plan = await this.planFor(clip, settings, analysis);
    if (findClip(session.state, clipId) !== clip || this.analysisOf(sourceId) !== analysis) return null;
    const source = session.pool.get(sourceId)!;
    const segments = alignJoins(source.channels, plan.segments, session.sampleRate);
    const xfade = Math.round(remixCrossfadeSeconds * session.sampleRate);
    const derived = this.derived(sourceId, segments, xfade);
    const remixed = remixClip(clip, { ...settings, xfade }, { segments, bpm: analysis.bpm }, derived);
    session.apply(
      label,
      replaceClips(session.state, [clipId], () => remixed),
      { clips: [clipId] },
    );
    return { ...plan, segments, length: segmentsLength(segments) };
  }

  /** Restores the original music of clips. Returns false if none of them was remixed. */
  revert(label: string, ids: readonly string[]): boolean {
    const { state } = this.#session;
    const reverted = unremixClips(state, ids);
    if (reverted !== state) this.#session.apply(label, reverted, { clips: ids });
    return reverted !== state;
  }

  /** Splits remixed clips into their segments. Returns the ids of the new clips. */
  split(label: string, ids: readonly string[]): string[] {
    const session = this.#session;
    const { state, made } = splitRemixedClips(session.state, ids, (id) => session.sourceLength(id));
    if (made.length > 0) session.apply(label, state, { clips: made });
    return made;
  }

  /** Returns the id of the source for a remix, and adds it if there is none yet. */
  derived(
    sourceId: string,
    segments: RemixSegments,
    xfade: number,
    key = remixSourceKey(sourceId, segments, xfade),
  ): string {
    if (this.#session.sourceLength(key) > 0) return key;
    const { name, channels } = this.#findMusic(sourceId);
    const render = renderRemix(channels, segments, xfade);
    this.#session.addSource({
      id: key,
      name: `${name || 'Audio'} (remix)`,
      channels: render,
      render,
      derived: { from: sourceId, fromRef: channels, remix: true, segments, xfade },
    });
    return key;
  }

  /**
   * Updates remixed clips after changes of their music. If its length has changed, the beats are no longer valid, and
   * the remix keeps the previous audio. Remixes that were stored with the session are assumed to be up to date, and
   * missing ones are rendered again.
   */
  sync(): void {
    for (const clip of this.#session.state.clips) if (isRemixed(clip)) this.#syncClip(clip);
  }

  /** Cancels all analyses under way. */
  cancel(): void {
    this.#abortController.abort();
    this.#abortController = new AbortController();
  }

  #findMusic(sourceId: string): PoolSource {
    const source = this.#session.pool.get(sourceId);
    if (source && source.channels.length > 0) return source;
    throw new UserError('This clip’s media is offline, so it cannot be remixed.');
  }

  #syncClip({ sourceId: key, remix }: Clip): void {
    const { sourceId: from, segments, xfade } = remix!;
    const { pool } = this.#session;
    const original = pool.get(from);
    const source = pool.get(key);
    if (!original || original.channels.length === 0 || original === source || isMissingEdit(source)) return;
    const derived: DerivedRemix = { from, fromRef: original.channels, remix: true, segments, xfade };
    if (!source) this.derived(from, segments, xfade, key);
    const isStored = source && source.channels.length > 0 && !source.derived;
    if (!source || isStored) {
      pool.setDerivation(key, derived);
      return;
    }
    const isUpToDate = source.derived?.fromRef === original.channels;
    if (isUpToDate && !source.pending) return;
    const isEdited = isEditedRender(source);
    if (source.derived && !isUpToDate && (isEdited || isMusicCut(remix!, original.channels[0].length))) {
      if (this.#notified.has(key)) return;
      this.#notified.add(key);
      this.#app.notify(
        isEdited
          ? keptRenderNotice(source, original)
          : `"${original.name || 'Audio'}" has another length now. Its remix keeps the music as it was: choose Remix Properties to make it anew.`,
      );
      return;
    }
    this.#notified.delete(key);
    pool.setRender(key, renderRemix(original.channels, segments, xfade), derived);
  }

  #analyse({ id, name, channels }: PoolSource): AnalysisEntry {
    const listeners = new Set<(fraction: number) => void>();
    const report = reportProgress(this.#app, `Analysing ${name || 'audio'}`);
    const onProgress = (fraction: number) => {
      entry.progress = fraction;
      for (const listener of listeners) listener(fraction);
      report(fraction);
    };
    const { signal } = this.#abortController;
    const promise = analyzeInThread(channels, this.#session.sampleRate, { signal, onProgress });
    const entry: AnalysisEntry = { ref: channels, promise, listeners, result: null, progress: 0 };
    promise.then(
      (result) => {
        entry.result = result;
        const { beats, bpm } = result;
        this.#app.setStatus(
          `Analysed ${name || 'audio'}: ${beats.length} beats, ${Math.round(10 * bpm) / 10} BPM`,
        );
      },
      (error) => {
        // The next request tries again.
        if (this.#analyses.get(id) === entry) this.#analyses.delete(id);
        if (!isCancellation(error)) console.error('[remix]', error);
      },
    );
    return entry;
  }
}
