import type { AudioState } from '../../audio/state';
import { twoDigits } from '../../core/numbers';
import { normalizeDigits } from '../../core/ui/number-text';
import { cleanMetadata, metadataFields } from '../formats/metadata';
import { chunkText, fitText, utf8Bytes } from '../formats/text';

export type Validated = { readonly value: string } | { readonly error: string };

/** Validates and normalizes the text entered for a field. */
export function validateMetadataValue(field: string, typed: string): Validated {
  const { kind, max } = metadataFields.find(({ id }) => id === field) ?? {};
  const text = typed.trim();
  const read = { int: readNumber, date: readDate, time: readTime };
  const result = text && kind ? read[kind](normalizeDigits(text)) : { value: text };
  if ('value' in result && max && utf8Bytes(result.value).length > max) {
    // The limit is in UTF-8 bytes, so fewer Arabic or Japanese characters fit.
    const fitting = chunkText(fitText(result.value, max));
    return { error: `Use at most ${[...fitting].length} characters.` };
  }
  return result;
}

/** Returns the state with the field changed. Null: it already has that value. */
export function setMetadataField(state: AudioState, field: string, value: string): AudioState | null {
  const before = cleanMetadata(state.meta);
  const meta = cleanMetadata({ ...before, [field]: value });
  return JSON.stringify(meta) === JSON.stringify(before) ? null : { ...state, meta };
}

/** Returns text, since sample counts may exceed the precision of numbers. */
function readNumber(text: string): Validated {
  return /^\d+$/.test(text) ? { value: text.replace(/^0+(?=\d)/, '') } : { error: 'Enter a whole number.' };
}

function readDate(text: string): Validated {
  const [, year, month, day] = /^(\d{4})[-/.:]?(\d{1,2})[-/.:]?(\d{1,2})$/.exec(text) ?? [];
  if (!(Number(month) >= 1 && Number(month) <= 12 && Number(day) >= 1 && Number(day) <= 31)) {
    return { error: 'Enter a date as YYYY-MM-DD.' };
  }
  return { value: [year, twoDigits(month), twoDigits(day)].join('-') };
}

function readTime(text: string): Validated {
  const [, hours, minutes, seconds = '0'] = /^(\d{1,2})[:.-](\d{1,2})(?:[:.-](\d{1,2}))?$/.exec(text) ?? [];
  if (!(Number(hours) <= 23 && Number(minutes) <= 59 && Number(seconds) <= 59)) {
    return { error: 'Enter a time as HH:MM:SS.' };
  }
  return { value: [hours, minutes, seconds].map(twoDigits).join(':') };
}
