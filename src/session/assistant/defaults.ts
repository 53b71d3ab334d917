import { clamp, roundTo } from '../../core/numbers';
import { isRecord } from '../../core/setting-validators';
import { audioTypes } from './choices';
import type { AssistantItem, AudioType, DuckingSettings, SoundAssistantSettings } from './settings';

const loudness: Record<AudioType, number> = { dialogue: -23, music: -25, sfx: -21, ambience: -30 };

const off = (amount: number, choice: Partial<AssistantItem> = {}): AssistantItem => ({
  on: false,
  amount,
  ...choice,
});
const on = (amount: number, choice: Partial<AssistantItem> = {}): AssistantItem => ({
  on: true,
  amount,
  ...choice,
});

/** The default settings of a type, with only the sections that it has. */
export function defaultAssistantSettings(type: AudioType): SoundAssistantSettings {
  const info = audioTypes.find(({ id }) => id === type);
  if (!info) throw new Error(`Unknown audio type "${type}".`);
  const ambience = type === 'ambience';
  const ducking: DuckingSettings = {
    on: false,
    against: ['dialogue'],
    sensitivity: 6,
    reduce: ambience ? -12 : -18,
    fade: 800,
  };
  const width: Record<string, AssistantItem> = ambience ? { width: off(140) } : {};
  const sections: Omit<SoundAssistantSettings, 'type' | 'preset'> = {
    loudness: { on: false, target: loudness[type], measured: null, makeUp: 0 },
    repair: {
      on: false,
      items: {
        noise: on(4),
        rumble: on(4),
        hum: off(5, { freq: 60 }),
        ess: off(4),
        reverb: off(3),
      },
    },
    clarity: {
      on: false,
      items: {
        dynamics: on(4),
        eq: off(5, { preset: 'podcast' }),
        enhance: off(10, { voice: 'male' }),
      },
    },
    creative: {
      on: false,
      items: {
        reverb: on(ambience ? 3 : 4, { preset: type === 'dialogue' ? 'room' : 'hall' }),
        ...width,
      },
    },
    duration: { on: false, seconds: 30, orig: null },
    ducking,
    pan: { on: false, value: 0 },
    volume: { level: 0, mute: false },
  };
  const taskSections = info.tasks.map((task) => [task, sections[task]]);
  return { type, preset: '', ...Object.fromEntries(taskSections) };
}

/** Deep merge. Arrays and null replace the previous value. */
export function mergeAssistantSettings(base: unknown, patch: unknown): unknown {
  if (!isRecord(patch)) return patch === undefined ? base : patch;
  const merged = new Map(isRecord(base) ? Object.entries(base) : []);
  for (const [name, value] of Object.entries(patch)) {
    merged.set(name, isRecord(value) ? mergeAssistantSettings(merged.get(name), value) : value);
  }
  return Object.fromEntries(merged);
}

/** Converts an amount from 0 to 10 to a range from 0 to 1. */
export function assistantAmountFraction(amount: unknown): number {
  return clamp(Number(amount) || 0, 0, 10) / 10;
}

/** In dB. */
export const maxLoudnessGain = 30;

/** The gain from the measured loudness to the target, in dB. */
export function assistantLoudnessGain({
  loudness: { on: isOn, target, measured, makeUp },
}: Pick<SoundAssistantSettings, 'loudness'>): number {
  return isOn && measured !== null ? clamp(roundTo(target - measured + makeUp, 1), -40, maxLoudnessGain) : 0;
}

/** The new length in percent of the current one. Null: no stretching needed. */
export function durationStretchPercent(
  { duration }: Pick<SoundAssistantSettings, 'duration'>,
  frames: number,
  rate: number,
): number | null {
  if (!duration?.on || duration.seconds <= 0 || frames <= 0) return null;
  const targetFrames = Math.round(duration.seconds * rate);
  return targetFrames === frames ? null : clamp((targetFrames / frames) * 100, 10, 1000);
}
