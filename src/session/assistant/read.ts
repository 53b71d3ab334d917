import { anyObject, clampedNumber, isRecord, type Validator } from '../../core/setting-validators';
import { maxMakeUpDb } from '../../effects/limited-gain';
import { readRemix, readStretch } from '../read-derived';
import { fieldsOf, flag, frame, oneOf, text } from '../read-fields';
import { type AssistantTask, assistantItemsOf, audioTypes } from './choices';
import { defaultAssistantSettings } from './defaults';
import type {
  AssistantItem,
  AssistantItems,
  AudioType,
  DuckingSettings,
  OriginalSpan,
  SoundAssistantSettings,
} from './settings';

type Section<Name extends keyof SoundAssistantSettings> = NonNullable<SoundAssistantSettings[Name]>;

const spanFields = fieldsOf<OriginalSpan>({
  sourceId: text,
  offset: frame,
  length: frame,
  loop: flag,
  stretch: readStretch,
  remix: readRemix,
  ratio: clampedNumber(0.05, 20),
});

const originalSpan: Validator<OriginalSpan> = (stored) => {
  const { sourceId, length, ...span } = spanFields(stored) ?? {};
  if (!sourceId || !length) return undefined;
  return { offset: 0, loop: false, stretch: null, remix: null, ...span, sourceId, length };
};

const knownTypes: Validator<AudioType[]> = (stored) =>
  Array.isArray(stored) ? audioTypes.map(({ id }) => id).filter((id) => stored.includes(id)) : undefined;

/** The validators of sections without items. */
const sectionFields = new Map<string, Validator<object>>([
  [
    'loudness',
    fieldsOf<Section<'loudness'>>({
      on: flag,
      target: clampedNumber(-70, 0),
      measured: clampedNumber(-100, 20),
      makeUp: clampedNumber(0, maxMakeUpDb),
    }),
  ],
  [
    'duration',
    fieldsOf<Section<'duration'>>({ on: flag, seconds: clampedNumber(0.1, 36_000), orig: originalSpan }),
  ],
  [
    'ducking',
    fieldsOf<DuckingSettings>({
      on: flag,
      against: knownTypes,
      sensitivity: clampedNumber(1, 10),
      reduce: clampedNumber(-40, 0),
      fade: clampedNumber(0, 3000),
      generated: oneOf([true]),
    }),
  ],
  ['pan', fieldsOf<Section<'pan'>>({ on: flag, value: clampedNumber(-100, 100) })],
  ['volume', fieldsOf<Section<'volume'>>({ level: clampedNumber(-96, 30), mute: flag })],
]);

/**
 * Validates settings from a session or a preset. Missing and invalid values get the defaults of their type. Null:
 * unknown type.
 */
export function normalizeAssistantSettings(stored: unknown): SoundAssistantSettings | null {
  if (!isRecord(stored) || !audioTypes.some(({ id }) => id === stored.type)) return null;
  const { type, preset: none, ...defaults } = defaultAssistantSettings(stored.type as AudioType);
  const sections = Object.entries(defaults).map(([name, section]) => {
    const isList = 'items' in section;
    const read = isList ? readItems(type, name as AssistantTask, section, stored[name]) : undefined;
    return [name, read ?? { ...section, ...sectionFields.get(name)!(stored[name]) }];
  });
  const { preset } = stored;
  return {
    ...(Object.fromEntries(sections) as typeof defaults),
    type,
    preset: typeof preset === 'string' ? preset.slice(0, 200) : none,
  };
}

/** Reads the items of a section. Their valid values are those that the panel offers. */
function readItems(
  type: AudioType,
  task: AssistantTask,
  defaults: AssistantItems,
  stored: unknown,
): AssistantItems {
  const { on = defaults.on, items } =
    fieldsOf<{ on: boolean; items: object }>({ on: flag, items: anyObject })(stored) ?? {};
  const read = assistantItemsOf(type, task).map(({ id, choice, min = 0, max = 10 }) => {
    const fields = fieldsOf<AssistantItem>({
      on: flag,
      amount: clampedNumber(min, max),
      ...(choice && { [choice.field]: oneOf(choice.options.map(({ value }) => value)) }),
    });
    return [id, { ...defaults.items[id], ...fields((items as Record<string, unknown> | undefined)?.[id]) }];
  });
  return { on, items: Object.fromEntries(read) };
}
