import type { ChannelMask } from '../../audio/edits';
import type { AudioState } from '../../audio/state';
import { renderEffect } from '../../effects/apply/render-effect';
import type { RangeOptions } from '../../effects/apply/run-on-range';
import { amplify } from '../../effects/catalogue/amplify';
import { stretchPitch } from '../../effects/catalogue/stretch-pitch';
import { createRack } from '../../effects/rack/rack';
import { renderRack } from '../../effects/rack/render-rack';
import { clamp } from '../../effects/values';
import { measureParts } from '../../engine/analysis/measure-parts';
import { durationStretchPercent } from './defaults';
import type { SoundAssistantSettings } from './settings';
import { assistantRackSlots } from './steps';

export interface AssistantRange extends Omit<RangeOptions, 'selected'> {
  readonly settings: SoundAssistantSettings;
  readonly state: AudioState;
  readonly start: number;
  readonly end: number;
  readonly mask?: ChannelMask;
}

/**
 * How loud a range would be with all that the settings do to it but its loudness and its level, in LUFS. Null where it is
 * too quiet or too short to say.
 */
export async function measureAssistantLoudness(range: AssistantRange): Promise<number | null> {
  return measureRange(await renderSteps(range), range);
}

/** Applies settings to a range of a file for good. Gives the new state and the new length of the range. */
export async function applyAssistantToRange(
  range: AssistantRange,
): Promise<{ state: AudioState; length: number }> {
  const { settings, start, end, mask, signal, onProgress } = range;
  const { loudness, volume } = settings;
  let state = await renderSteps({ ...range, onProgress: (fraction) => onProgress?.(0.6 * fraction) });
  const measured = loudness.on ? await measureRange(state, range) : null;
  const gain = volume.level + (measured === null ? 0 : clamp(loudness.target - measured, -40, 30));
  onProgress?.(0.7);
  if (Math.abs(gain) > 0.001) {
    const values = { left: gain, right: gain, linked: true } satisfies typeof amplify.defaults;
    ({ state } = await renderEffect({ def: amplify, values, state, start, end, mask, signal }));
  }
  const stretch = durationStretchPercent(settings, end - start, state.sampleRate);
  if (stretch === null) return { state, length: end - start };
  return renderEffect({
    def: stretchPitch,
    values: { algorithm: 0, stretch },
    ...{ state, start, end, mask, signal },
    onProgress: (fraction) => onProgress?.(0.7 + 0.3 * fraction),
  });
}

async function renderSteps({ settings, state, ...range }: AssistantRange): Promise<AudioState> {
  const slots = assistantRackSlots(settings, { loudness: false });
  return slots.length > 0 ? renderRack({ rack: { ...createRack(), slots }, state, ...range }) : state;
}

async function measureRange(
  state: AudioState,
  { start, end, signal }: AssistantRange,
): Promise<number | null> {
  const { integrated } = (await measureParts('loudness', state, { start, end, signal })).loudness;
  return Number.isFinite(integrated) ? integrated : null;
}
