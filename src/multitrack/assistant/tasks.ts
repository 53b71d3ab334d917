import { isNotRecording } from '../../audio/audio-command';
import { editSmoothFrames } from '../../audio/edit-prefs';
import { applyRendered } from '../../audio/long-edit';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import { isCancellation, isUserError, UserError } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { pluralize } from '../../core/pluralize';
import { runWithProgress } from '../../core/ui/progress';
import { announce } from '../../core/ui/toast';
import { defaultAssistantSettings } from '../../session/assistant/defaults';
import { updateDuckingKeyframes } from '../../session/assistant/ducking';
import type { DuckingSettings } from '../../session/assistant/settings';
import { assistantEffectSteps } from '../../session/assistant/steps';
import type { Clip, SessionState } from '../../session/records';
import { applyAssistantToRange, measureAssistantLoudness } from '../../session-work/assistant/processing';
import { applyClipDurations, matchClipLoudness } from '../../session-work/assistant/render-clips';
import { type AssistantEdits, typeLabel } from './edits';
import type { FilePreview } from './preview';
import { assistantTarget, type ClipsTarget, type FileTarget, fileAssistantSettings } from './target';

const noAudio = 'There is no audio to process.';

/** The reason why there are no triggers for ducking. Null: there are some. */
function missingForDucking(
  { on, against }: DuckingSettings,
  { clips }: SessionState,
  ids: readonly string[],
): string | null {
  if (!on) return 'Turn on Ducking first.';
  if (against.length === 0) return 'Choose the audio types to duck against first.';
  const isTrigger = ({ id, soundAssistant }: Clip) =>
    soundAssistant && against.includes(soundAssistant.type) && !(ids.length === 1 && ids[0] === id);
  if (clips.some(isTrigger)) return null;
  const types = against.map(typeLabel).join(' or ');
  return `No other clip is ${types} yet. Select the clips to make room for, and give them that type.`;
}

/** Identifies what the measured loudness of a file depends on besides its audio. */
function measurementKey(doc: FileTarget['doc']): string {
  return JSON.stringify([fileAssistantSettings(doc), doc.editRange()]);
}

/**
 * The long-running actions of the panel, one at a time. Their results are rejected if the document was edited in the
 * meantime.
 */
export class AssistantTasks {
  busy = false;
  readonly #app: App;
  readonly #edits: AssistantEdits;
  readonly #preview: FilePreview;
  readonly #onBusyChange: () => void;
  /** The settings and the range with which each state was last measured. */
  readonly #measured = new WeakMap<AudioState, string>();

  constructor(app: App, edits: AssistantEdits, preview: FilePreview, onBusyChange: () => void) {
    this.#app = app;
    this.#edits = edits;
    this.#preview = preview;
    this.#onBusyChange = onBusyChange;
  }

  async matchLoudness(): Promise<void> {
    const target = assistantTarget(this.#app);
    if (target.mode === 'file') await this.#measureFile(target);
    else if (target.mode === 'session') await this.#matchClips(target);
  }

  async applyDurations(): Promise<void> {
    const target = assistantTarget(this.#app);
    if (target.mode !== 'session') return;
    const { doc, ids } = target;
    const before = doc.state;
    await this.#run('Changing Duration', async (signal, onProgress) => {
      const state = await applyClipDurations(doc, ids, { signal, onProgress });
      return () => doc.applyIfUnchanged(before, 'Sound Assistant: Duration', state);
    });
  }

  /** Previews the active file as Apply would change it. This first measures its loudness, unless nothing has changed. */
  async preview(): Promise<void> {
    const target = assistantTarget(this.#app);
    if (target.mode !== 'file' || !target.settings) return;
    const { doc, settings } = target;
    const isMeasured = this.#measured.get(doc.state) === measurementKey(doc);
    if (settings.loudness.on && !isMeasured && !(await this.#measureFile(target))) return;
    const current = fileAssistantSettings(doc);
    if (current && doc === this.#app.active) this.#preview.start(doc, current);
    this.#onBusyChange();
  }

  generateKeyframes(): void {
    const target = assistantTarget(this.#app);
    if (target.mode !== 'session') return;
    const { doc, settings } = target;
    const missing = settings?.ducking && missingForDucking(settings.ducking, doc.state, target.ids);
    if (missing) {
      this.#app.notify(missing);
      return;
    }
    const state = updateDuckingKeyframes(doc.state);
    if (state === doc.state) this.#app.notify('The ducking keyframes are already up to date.');
    else doc.apply('Generate Ducking Keyframes', state);
  }

  /** Whether applying the file's settings would change anything. */
  canApply({ doc, settings }: FileTarget): boolean {
    if (!settings || this.busy) return false;
    const { loudness, volume, duration } = settings;
    const steps = assistantEffectSteps(settings, { loudness: false, channels: doc.channelCount });
    return steps.length > 0 || loudness.on || volume.level !== 0 || duration?.on === true;
  }

  async applyToFile(): Promise<void> {
    const target = assistantTarget(this.#app);
    if (target.mode !== 'file' || !target.settings) return;
    const { doc, settings } = target;
    const { state, hasSelection, channelMask: mask } = doc;
    const [start, end] = doc.editRange();
    const label = `Sound Assistant: ${typeLabel(settings.type)}`;
    const applied = await this.#run('Applying Sound Assistant', async (signal, onProgress) => {
      if (end <= start) throw new UserError(noAudio);
      if (!isNotRecording(doc, this.#app)) {
        throw new UserError('Sound Assistant can be applied when the recording has ended.');
      }
      const range = { settings, state, start, end, mask, signal, onProgress };
      const { state: after } = await applyAssistantToRange(range);
      const smooth = editSmoothFrames(this.#app, state.sampleRate);
      const rendered = { before: state, after, start, end, mask, smooth, selected: hasSelection };
      return () => {
        // Otherwise the preview would process the result again.
        this.#preview.stop();
        return applyRendered(doc, label, { ...rendered, name: 'Sound Assistant' });
      };
    });
    if (!applied) return;
    this.#edits.setFile(target, defaultAssistantSettings(settings.type));
    this.#app.setStatus('Sound Assistant applied');
  }

  async #matchClips({ doc, ids }: ClipsTarget): Promise<void> {
    const before = doc.state;
    await this.#run('Matching Loudness', async (signal, onProgress) => {
      const { state, results } = await matchClipLoudness(doc, ids, { signal, onProgress });
      if (results.length === 0) throw new UserError(noAudio);
      return async () => {
        await doc.applyIfUnchanged(before, 'Auto-Match Loudness', state);
        const unclear = results.filter(({ loudness }) => typeof loudness?.measured !== 'number').length;
        const matched = `Loudness matched for ${pluralize(results.length, 'clip')}.`;
        const tooQuiet = `${pluralize(unclear, 'clip')} ${unclear === 1 ? 'was' : 'were'} too quiet or short to measure.`;
        this.#app.notify(unclear > 0 ? tooQuiet : matched);
        announce('Loudness measured');
        return true;
      };
    });
  }

  async #measureFile({ doc, settings }: FileTarget): Promise<boolean> {
    if (!settings) return false;
    const { state } = doc;
    const [start, end] = doc.editRange();
    return this.#run('Measuring Loudness', async (signal, onProgress) => {
      if (end <= start) throw new UserError(noAudio);
      const matched = await measureAssistantLoudness({ settings, state, start, end, signal, onProgress });
      return () => {
        const current = fileAssistantSettings(doc);
        if (!current) return false;
        if (matched.measured === null) {
          this.#app.notify('The audio is too quiet or too short to measure.', { error: true });
        }
        this.#edits.setFile({ doc }, { ...current, loudness: { ...current.loudness, ...matched, on: true } });
        this.#measured.set(state, measurementKey(doc));
        announce('Loudness measured');
        return true;
      };
    });
  }

  /**
   * Runs `work`, which returns a function that applies the result. Returns false if it was cancelled or has failed,
   * which is reported.
   */
  async #run(
    title: string,
    work: (
      signal: AbortSignal,
      onProgress: (fraction: number) => void,
    ) => Promise<() => boolean | Promise<boolean>>,
  ): Promise<boolean> {
    if (this.busy) return false;
    this.busy = true;
    this.#onBusyChange();
    try {
      const finish = await runWithProgress(title, work);
      return await finish();
    } catch (error) {
      if (!isCancellation(error)) {
        if (!isUserError(error)) console.error(`[${title}]`, error);
        this.#app.notify(failureText(error, `${title} failed.`), { error: true });
      }
      return false;
    } finally {
      this.busy = false;
      this.#onBusyChange();
    }
  }
}
