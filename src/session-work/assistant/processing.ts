import type { ChannelMask } from '../../audio/edits';
import type { AudioState } from '../../audio/state';
import { gainToDb } from '../../core/decibels';
import type { RangeOptions } from '../../effects/apply/run-on-range';
import { runProcess } from '../../effects/apply/run-process';
import { spliceRendered } from '../../effects/apply/splice';
import { stretchPitch } from '../../effects/catalogue/stretch-pitch';
import { findLimitedGain } from '../../effects/limited-gain';
import { createRack, type RackSlot } from '../../effects/rack/rack';
import { renderRack } from '../../effects/rack/render-rack';
import type { LoudnessResult } from '../../engine/analysis/lufs-meter';
import { measureParts } from '../../engine/analysis/measure-parts';
import { durationStretchPercent } from '../../session/assistant/defaults';
import type { SoundAssistantSettings } from '../../session/assistant/settings';
import { assistantRackSlots, loudnessCeiling, loudnessStep, toRackSlot } from '../../session/assistant/steps';

export interface AssistantRange extends Omit<RangeOptions, 'selected'> {
  readonly settings: SoundAssistantSettings;
  readonly state: AudioState;
  readonly start: number;
  readonly end: number;
  readonly mask?: ChannelMask;
}

/** The measured loudness, and the make-up gain for its limiter. */
export type MatchedLoudness = Pick<SoundAssistantSettings['loudness'], 'measured' | 'makeUp'>;

/**
 * Measures the loudness of a range with all effects of the settings, but without their loudness gain and volume.
 * `makeUp` is the additional gain that the limiter needs to reach the target. `measured` is null if the range is too
 * quiet or too short.
 */
export async function measureAssistantLoudness(range: AssistantRange): Promise<MatchedLoudness> {
  const { onProgress } = range;
  const state = await renderSound({ ...range, onProgress: (fraction) => onProgress?.(0.6 * fraction) });
  return matchRange(state, { ...range, onProgress: (fraction) => onProgress?.(0.6 + 0.4 * fraction) });
}

/** Applies settings to a range of a file. Returns the new state and the new length of the range. */
export async function applyAssistantToRange(
  range: AssistantRange,
): Promise<{ state: AudioState; length: number }> {
  const { settings, start, end, mask, signal, onProgress } = range;
  const { loudness } = settings;
  let state = await renderSound({ ...range, onProgress: (fraction) => onProgress?.(0.5 * fraction) });
  const matched = loudness.on
    ? await matchRange(state, { ...range, onProgress: (fraction) => onProgress?.(0.5 + 0.1 * fraction) })
    : null;
  onProgress?.(0.6);
  const levels = { ...settings, loudness: { ...loudness, ...matched } };
  state = await renderSlots(assistantRackSlots(levels, { sound: false, volume: true }), {
    ...range,
    state,
    onProgress: (fraction) => onProgress?.(0.6 + 0.1 * fraction),
  });
  onProgress?.(0.7);
  const stretch = durationStretchPercent(settings, end - start, state.sampleRate);
  if (stretch === null) return { state, length: end - start };
  const { channels, ...made } = await runProcess(
    stretchPitch,
    state.channels.map((channel) => channel.slice(start, end)),
    state.sampleRate,
    {
      values: { algorithm: 0, stretch },
      selected: mask,
      signal,
      onProgress: (fraction) => onProgress?.(0.7 + 0.3 * fraction),
    },
  );
  const { length } = channels.at(mask?.indexOf(true) ?? 0)!;
  return { state: spliceRendered(state, start, end, channels, mask, made), length };
}

function renderSound({ settings, ...range }: AssistantRange): Promise<AudioState> {
  const channels = range.state.channels.length;
  return renderSlots(assistantRackSlots(settings, { loudness: false, channels }), range);
}

async function renderSlots(
  slots: readonly RackSlot[],
  range: Omit<AssistantRange, 'settings'>,
): Promise<AudioState> {
  return slots.length > 0 ? renderRack({ rack: { ...createRack(), slots }, ...range }) : range.state;
}

/** Measures a range, and searches for the gain with which the limited audio reaches the target. */
async function matchRange(state: AudioState, range: AssistantRange): Promise<MatchedLoudness> {
  const { target } = range.settings.loudness;
  const { integrated: measured, truePeak } = await measureRange(state, range);
  if (!Number.isFinite(measured)) return { measured: null, makeUp: 0 };
  const plainGain = target - measured;
  if (gainToDb(Math.max(...truePeak)) + plainGain <= loudnessCeiling) return { measured, makeUp: 0 };
  const { gainDb } = await findLimitedGain(plainGain, target, async (gain, pass) => {
    // The number of passes is unknown, so each one is half of the rest.
    const onProgress = (fraction: number) => range.onProgress?.(1 - (1 - fraction / 2) / 2 ** (pass - 1));
    const limited = await renderSlots([toRackSlot(loudnessStep(gain))], { ...range, state, onProgress });
    return (await measureRange(limited, range)).integrated;
  });
  return { measured, makeUp: gainDb - plainGain };
}

async function measureRange(
  state: AudioState,
  { start, end, signal }: Pick<AssistantRange, 'start' | 'end' | 'signal'>,
): Promise<LoudnessResult> {
  return (await measureParts('loudness', state, { start, end, signal })).loudness;
}
