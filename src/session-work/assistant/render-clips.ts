import { cancellation } from '../../core/command';
import { runProcess } from '../../effects/apply/run-process';
import { stretchPitch } from '../../effects/catalogue/stretch-pitch';
import { clipAssistantSettings, updateAssistantSettings } from '../../session/assistant/clips';
import { durationStretchPercent } from '../../session/assistant/defaults';
import { originalAudio, replaceClipAudio, restoreOriginal } from '../../session/assistant/original';
import type { SoundAssistantSettings } from '../../session/assistant/settings';
import { clipChannels } from '../../session/clip-sound';
import type { SessionDocument } from '../../session/document';
import { replaceClips } from '../../session/edits/clips';
import { findClip } from '../../session/queries';
import type { Clip, SessionState } from '../../session/records';
import type { WorkOptions } from '../tell-progress';
import { type MatchedLoudness, measureAssistantLoudness } from './processing';

export interface ClipLoudness {
  readonly id: string;
  /** Measured without a loudness where the clip is too quiet or too short. */
  readonly loudness: MatchedLoudness;
}

/** Measures clips with their effects, so that their settings know the gain to their targets. */
export async function matchClipLoudness(
  session: SessionDocument,
  ids: readonly string[],
  options: WorkOptions = {},
): Promise<{ state: SessionState; results: ClipLoudness[] }> {
  const { state, sampleRate } = session;
  const results: ClipLoudness[] = [];
  await forEachClip(session, ids, options, async (clip, settings, work) => {
    const heard = clipChannels(session, clip);
    if (!heard) return;
    // A mixdown plays a mono clip on both sides.
    const isDoubled = heard.length === 1 && state.master.channels > 1;
    const channels = isDoubled ? [heard[0], heard[0]] : heard;
    const loudness = await measureAssistantLoudness({
      settings,
      state: { sampleRate, channels, markers: [], meta: {} },
      start: 0,
      end: heard[0].length,
      ...work,
    });
    results.push({ id: clip.id, loudness });
  });
  const measured = new Map(results.map(({ id, loudness }) => [id, loudness]));
  const matched = updateAssistantSettings(state, measured.keys(), (settings, { id }) => ({
    ...settings,
    loudness: { ...settings.loudness, ...measured.get(id)!, on: true },
  }));
  return { state: matched, results };
}

/**
 * Gives clips the durations that their settings ask for, always from what they played at first. Without one, they get
 * that back.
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
    const heard = clipChannels(session, original);
    const before = heard?.[0].length ?? original.length;
    const stretch = durationStretchPercent(settings, before, sampleRate);
    if (stretch === null) {
      changed.set(clip.id, restoreOriginal(clip));
      return;
    }
    if (!heard) return;
    const { channels } = await runProcess(stretchPitch, heard, sampleRate, {
      values: { algorithm: 0, stretch },
      ...work,
    });
    const { length } = channels[0];
    const name = `${session.pool.get(original.sourceId)!.name} (${duration.seconds} s)`;
    const sourceId = session.addSource({ name, channels });
    const played = { sourceId, offset: 0, length, loop: false, stretch: null, remix: null };
    const orig = { ...original, ratio: length / before };
    changed.set(clip.id, {
      ...replaceClipAudio(clip, played),
      soundAssistant: { ...settings, duration: { ...duration, orig } },
    });
  });
  return replaceClips(state, changed.keys(), ({ id }) => changed.get(id)!);
}

/** Works through the clips that have settings, one after another. */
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
  }
}
