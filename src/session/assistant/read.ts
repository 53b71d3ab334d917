import { isRecord, within } from '../../core/setting-shape';
import { mostMakeUp } from '../../effects/limited-gain';
import { readRemix, readStretch } from '../read-derived';
import { fieldsOf, flag, frame, text } from '../read-fields';
import { assistantEqShapes, assistantReverbSpaces, audioTypes } from './choices';
import { defaultAssistantSettings } from './defaults';
import type { AudioType, OriginalSpan, SoundAssistantSettings } from './settings';

/** Of the stereo width, the one amount in percent. */
const widest = 300;

const ranges = new Map<string, readonly [least: number, most: number]>([
  ['target', [-70, 0]],
  ['measured', [-100, 20]],
  ['makeUp', [0, mostMakeUp]],
  ['amount', [0, 10]],
  ['seconds', [0.1, 36_000]],
  ['sensitivity', [1, 10]],
  ['reduce', [-40, 0]],
  ['fade', [0, 3000]],
  ['value', [-100, 100]],
  ['level', [-96, 30]],
]);

/** Lists of values that stand for each other. */
const choices: readonly (readonly unknown[])[] = [
  [50, 60],
  ['male', 'female'],
  assistantEqShapes.map(({ id }) => id),
  assistantReverbSpaces.map(({ id }) => id),
];

/**
 * The settings that a session or a preset brings: a full record of its type, each field of the kind and within the
 * range that it has here. Null where the type is none of the four.
 */
export function normalizeAssistantSettings(stored: unknown): SoundAssistantSettings | null {
  if (!isRecord(stored) || !audioTypes.some(({ id }) => id === stored.type)) return null;
  const defaults = defaultAssistantSettings(stored.type as AudioType);
  const { preset } = stored;
  const { preset: _, ...sections } = fitFields(defaults, stored) as SoundAssistantSettings;
  const { duration, ducking } = stored;
  return {
    ...sections,
    type: defaults.type,
    preset: typeof preset === 'string' ? preset.slice(0, 200) : '',
    ...(sections.duration && {
      duration: { ...sections.duration, orig: readSpan(isRecord(duration) ? duration.orig : null) },
    }),
    ...(sections.ducking && isRecord(ducking) && ducking.generated === true
      ? { ducking: { ...sections.ducking, generated: true } }
      : {}),
  };
}

/** The record with the stored values that fit into it. */
function fitFields(defaults: object, stored: Record<string, unknown>): object {
  return Object.fromEntries(
    Object.entries(defaults).map(([name, value]) => [name, fitValue(name, value, stored[name])]),
  );
}

function fitValue(name: string, value: unknown, stored: unknown): unknown {
  if (Array.isArray(value)) {
    const known = audioTypes.map(({ id }) => id as unknown);
    return Array.isArray(stored) ? known.filter((type) => stored.includes(type)) : value;
  }
  if (isRecord(value)) return isRecord(stored) ? fitFields(value, stored) : value;
  if (name === 'amount' && (value as number) > 10) return within(0, widest)(stored) ?? value;
  if (typeof value === 'boolean') return typeof stored === 'boolean' ? stored : value;
  const allowed = name !== 'amount' && choices.find((list) => list.includes(value));
  if (allowed) return allowed.includes(stored) ? stored : value;
  const range = ranges.get(name);
  return (range && within(...range)(stored)) ?? value;
}

const spanFields = fieldsOf<OriginalSpan>({
  sourceId: text,
  offset: frame,
  length: frame,
  loop: flag,
  stretch: readStretch,
  remix: readRemix,
  ratio: within(0.05, 20),
});

function readSpan(stored: unknown): OriginalSpan | null {
  const { sourceId, length, ...span } = spanFields(stored) ?? {};
  if (!sourceId || !length) return null;
  return { offset: 0, loop: false, stretch: null, remix: null, ...span, sourceId, length };
}
