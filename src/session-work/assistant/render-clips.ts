import { cancellation } from '../../core/command';
import { runProcess } from '../../effects/apply/run-process';
import { stretchPitch } from '../../effects/catalogue/stretch-pitch';
import { clipAssistantSettings, updateAssistantSettings } from '../../session/assistant/clips';
import { durationStretchPercent, maxLoudnessGain } from '../../session/assistant/defaults';
import { originalAudio, replaceClipAudio, restoreOriginal } from '../../session/assistant/original';
import type { SoundAssistantSettings } from '../../session/assistant/settings';
import { clipChannels } from '../../session/clip-sound';
import type { SessionDocument } from '../../session/document';
import { replaceClips } from '../../session/edits/clips';
import { findClip } from '../../session/queries';
import type { Clip, SessionState } from '../../session/records';
import type { WorkOptions } from '../report-progress';
import { type MatchedLoudness, measureAssistantLoudness } from './processing';

export interface ClipLoudness {
  readonly id: string;
  /** `measured` is null if the clip is too quiet or too short. Null: room noise, which keeps its settings. */
  readonly loudness: MatchedLoudness | null;
}

/**
 * Measures clips with their effects, and stores the results in their settings, which then determine the gain to the
 * target.
 */
export async function matchClipLoudness(
  session: SessionDocument,
  ids: readonly string[],
  options: WorkOptions = {},
): Promise<{ state: SessionState; results: ClipLoudness[] }> {
  const { state, sampleRate } = session;
  const results: ClipLoudness[] = [];
  await forEachClip(session, ids, options, async (clip, settings, work) => {
    const audio = clipChannels(session, clip);
    if (!audio) return;
    // A mixdown has a mono clip in both channels, which raises its loudness.
    const isDoubled = audio.length === 1 && state.master.channels > 1;
    const channels = isDoubled ? [audio[0], audio[0]] : audio;
    const loudness = await measureAssistantLoudness({
      settings,
      state: { sampleRate, channels, markers: [], meta: {} },
      start: 0,
      end: audio[0].length,
      ...work,
    });
    const { measured } = loudness;
    // A clip of room noise, such as a track between two cuts, would become loud noise.
    const isNoise = measured !== null && settings.loudness.target - measured > maxLoudnessGain;
    results.push({ id: clip.id, loudness: isNoise ? null : loudness });
  });
  const measured = new Map(results.map(({ id, loudness }) => [id, loudness]));
  const matched = updateAssistantSettings(state, measured.keys(), (settings, { id }) => {
    const loudness = measured.get(id);
    return loudness ? { ...settings, loudness: { ...settings.loudness, ...loudness, on: true } } : settings;
  });
  return { state: matched, results };
}

/**
 * Stretches clips to the durations in their settings, always from their original audio. Without a duration, the
 * original is restored.
 */
export async function applyClipDurations(
  session: SessionDocument,
  ids: readonly string[],
  options: WorkOptions = {},
): Promise<SessionState> {
  const { state, sampleRate } = session;
  const changed = new Map<string, Clip>();
  await forEachClip(session, ids, options, async (clip, settings, work) => {
    const { duration } = settings;
    if (!duration || clip.locked) return;
    const original = originalAudio(clip);
    const audio = clipChannels(session, original);
    const oldLength = audio?.[0].length ?? original.length;
    const stretch = durationStretchPercent(settings, oldLength, sampleRate);
    if (stretch === null) {
      changed.set(clip.id, restoreOriginal(clip));
      return;
    }
    if (!audio) return;
    const { channels } = await runProcess(stretchPitch, audio, sampleRate, {
      values: { algorithm: 0, stretch },
      ...work,
    });
    const { length } = channels[0];
    const name = `${session.pool.get(original.sourceId)!.name} (${duration.seconds} s)`;
    const sourceId = session.addSource({ name, channels });
    const played = { sourceId, offset: 0, length, loop: false, stretch: null, remix: null };
    const orig = { ...original, ratio: length / oldLength };
    changed.set(clip.id, {
      ...replaceClipAudio(clip, played),
      soundAssistant: { ...settings, duration: { ...duration, orig } },
    });
  });
  return replaceClips(state, changed.keys(), ({ id }) => changed.get(id)!);
}

/** Processes the clips that have settings, one after another. */
async function forEachClip(
  session: SessionDocument,
  ids: readonly string[],
  { signal, onProgress }: WorkOptions,
  work: (clip: Clip, settings: SoundAssistantSettings, options: WorkOptions) => Promise<void>,
): Promise<void> {
  const { state } = session;
  await session.whenSettled();
  for (const [index, id] of ids.entries()) {
    if (signal?.aborted) throw cancellation();
    const clip = findClip(state, id);
    const settings = clip && clipAssistantSettings(clip);
    if (!settings) continue;
    await work(clip, settings, {
      signal,
      onProgress: (fraction) => onProgress?.((index + fraction) / ids.length),
    });
    onProgress?.((index + 1) / ids.length);
  }
}
