import { clampedNumber, type Validator, validateAll } from '../core/setting-validators';
import { fieldsOf, flag, frame, oneOf, text } from './read-fields';
import type { ClipRemix, ClipStretch } from './records';

export const readStretch: Validator<ClipStretch> = (stored) => {
  const read = fieldsOf<ClipStretch>({
    mode: oneOf(['off', 'realtime', 'rendered'] as const),
    ratio: clampedNumber(0.1, 10),
    semitones: clampedNumber(-24, 24),
    formants: flag,
    sourceId: text,
  })(stored);
  if (!read?.sourceId) return undefined;
  return { mode: 'off', ratio: 1, semitones: 0, formants: false, sourceId: read.sourceId, ...read };
};

const segments: Validator<ClipRemix['segments']> = (stored) =>
  validateAll(stored, (pair) => {
    const frames = validateAll(pair, frame);
    return frames?.length === 2 && frames[1] > frames[0] ? ([frames[0], frames[1]] as const) : undefined;
  });

export const readRemix: Validator<ClipRemix> = (stored) => {
  const read = fieldsOf<ClipRemix>({
    sourceId: text,
    offset: frame,
    length: frame,
    target: frame,
    edit: clampedNumber(0, 1),
    balance: clampedNumber(0, 1),
    maxJump: clampedNumber(0, 1e6),
    xfade: frame,
    bpm: clampedNumber(1, 1000),
    segments,
    loop: flag,
  })(stored);
  if (!read?.sourceId || !read.segments?.length) return undefined;
  const { sourceId } = read;
  const defaults = {
    offset: 0,
    length: 1,
    target: 1,
    edit: 0.5,
    balance: 0.5,
    maxJump: 0,
    xfade: 0,
    bpm: null,
  };
  return { ...defaults, segments: read.segments, sourceId, ...read };
};
