import { twoDigits } from '../numbers';
import type { Prefs } from '../prefs';
import { normalizeDigits, parseClock } from './number-text';

/** The tempo, meter and frame rate for formatting and parsing times. */
export interface TimeOptions {
  /** Beats per minute. */
  tempo?: number;
  beatsPerBar?: number;
  /** The note value of a beat: 4 is a quarter. */
  beatNote?: number;
  /** Ticks per beat. */
  subdivisions?: number;
  /** The custom frame rate. */
  fps?: number;
  /** Whether it is a duration: two bars are 2:0.00, while the position after two bars is 3:1.00. */
  isLength?: boolean;
}

export interface TimeFormat {
  id: string;
  label: string;
}

/** In menu order. */
export const timeFormats: readonly TimeFormat[] = [
  { id: 'decimal', label: 'Decimal (mm:ss.ddd)' },
  { id: 'compact', label: 'Compact (hh:mm:ss.ddd)' },
  { id: 'smpte5994', label: 'SMPTE 59.94 fps' },
  { id: 'smpte5994df', label: 'SMPTE 59.94 fps Drop' },
  { id: 'smpte30', label: 'SMPTE 30 fps' },
  { id: 'smpte2997', label: 'SMPTE 29.97 fps' },
  { id: 'smpte2997df', label: 'SMPTE 29.97 fps Drop' },
  { id: 'smpte25', label: 'SMPTE 25 fps (EBU)' },
  { id: 'smpte24', label: 'SMPTE 24 fps (Film)' },
  { id: 'smpte2398', label: 'SMPTE 23.976 fps' },
  { id: 'samples', label: 'Samples' },
  { id: 'bars', label: 'Bars and Beats' },
  { id: 'frames', label: 'Custom Frame Rate (hh:mm:ss:ff)' },
];

/** The settings that change the format of times. Redraw times when one of them changes. */
export const timeFormatPrefKeys: ReadonlySet<string> = new Set([
  'timeFormat',
  'tempo',
  'beatsPerBar',
  'beatNote',
  'subdivisions',
  'customFps',
]);

/** The next format or, with a step of -1, the previous one. Wraps around. */
export function neighbourTimeFormat(id: string, step: 1 | -1): TimeFormat {
  const index = Math.max(
    0,
    timeFormats.findIndex((format) => format.id === id),
  );
  return timeFormats.at((index + step) % timeFormats.length)!;
}

interface FrameRate {
  /** Frame numbers per timecode second. */
  nominal: number;
  /** Frames per second. */
  real: number;
  /** Frame numbers that drop-frame timecode skips at the start of every minute, except every tenth. */
  drop: number;
}

const frameRates = new Map<string, FrameRate>([
  ['smpte2398', { nominal: 24, real: 24000 / 1001, drop: 0 }],
  ['smpte2997', { nominal: 30, real: 30000 / 1001, drop: 0 }],
  ['smpte2997df', { nominal: 30, real: 30000 / 1001, drop: 2 }],
  ['smpte5994', { nominal: 60, real: 60000 / 1001, drop: 0 }],
  ['smpte5994df', { nominal: 60, real: 60000 / 1001, drop: 4 }],
]);

/** Compensates rounding errors of values that are exactly on a frame or tick. */
const boundaryEpsilon = 1e-6;

/** Formats a position or duration, in frames, in one of the `timeFormats`. */
export function formatTimeText(
  frames: number,
  rate: number,
  format = 'decimal',
  options: TimeOptions = {},
): string {
  const sign = frames < 0 ? '-' : '';
  return sign + formatPositive(Math.abs(frames), rate, format, options);
}

/** Parses a time in the notation of the format, or as seconds or minutes. Returns frames, or NaN if it is invalid. */
export function parseTimeText(
  text: string,
  rate: number,
  format = 'decimal',
  options: TimeOptions = {},
): number {
  // In many countries, the numeric keypad types a comma. Only a number of samples has no decimals.
  const typed = normalizeDigits(text);
  const trimmed = (format === 'samples' ? typed.replace(/,(?=\d{3}(?!\d))/g, '') : typed).replace(',', '.');
  const negative = trimmed.startsWith('-');
  const frames = parsePositive(negative ? trimmed.slice(1) : trimmed, rate, format, options);
  return Math.round(negative ? -frames : frames);
}

/** The duration of a beat in seconds. */
export function getBeatSeconds({ tempo, beatNote }: TimeOptions): number {
  return ((60 / positiveOr(tempo, 120)) * 4) / positiveOr(beatNote, 4);
}

/**
 * The duration of a second of timecode in seconds. At 23.976 frames per second, its 24 frames take a little longer.
 * Drop-frame timecode keeps up with the clock instead.
 */
export function getTimecodeSecond(format: string, { fps }: TimeOptions): number {
  const frameRate = frameRateOf(format, fps);
  return frameRate && frameRate.drop === 0 ? frameRate.nominal / frameRate.real : 1;
}

/** The video frame rate of the current time format, for snapping. */
export function getTimeFormatFrameRate(prefs: Prefs): number {
  return frameRateOf(prefs.get('timeFormat'), prefs.get('customFps'))?.real ?? 30;
}

function formatPositive(frames: number, rate: number, format: string, options: TimeOptions): string {
  if (format === 'samples') return String(Math.round(frames));
  // Parsed times are rounded to samples. Half a sample more makes sure that they are formatted as they were typed.
  const time = (frames + 0.5) / rate;
  if (format === 'bars') return formatBars(time, options);
  const frameRate = frameRateOf(format, options.fps);
  if (frameRate) return formatTimecode(Math.floor(time * frameRate.real + boundaryEpsilon), frameRate);
  const ms = Math.round((frames / rate) * 1000);
  const seconds = Math.floor(ms / 1000);
  const fraction = String(ms % 1000).padStart(3, '0');
  if (format === 'compact') return `${clockParts(seconds).map(twoDigits).join(':')}.${fraction}`;
  return `${formatClock(seconds)}.${fraction}`;
}

/** The approximate width of a formatted time in ems. Digits are about twice as wide as punctuation. */
export function timeTextWidth(time: string): number {
  const digits = time.replace(/\D/g, '').length;
  return digits * 0.64 + (time.length - digits) * 0.34;
}

/** Formats whole seconds as m:ss, or as h:mm:ss from one hour on. */
export function formatClock(seconds: number): string {
  const [hours, minutes, rest] = clockParts(seconds);
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${twoDigits(rest)}` : `${minutes}:${twoDigits(rest)}`;
}

function clockParts(seconds: number): [hours: number, minutes: number, seconds: number] {
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
}

function formatBars(seconds: number, options: TimeOptions): string {
  const { beatsPerBar, subdivisions, digits, first } = barFormat(options);
  const ticks = Math.floor((seconds / getBeatSeconds(options)) * subdivisions + boundaryEpsilon);
  const beats = Math.floor(ticks / subdivisions);
  const bar = Math.floor(beats / beatsPerBar) + first;
  const beat = (beats % beatsPerBar) + first;
  return `${bar}:${beat}.${String(ticks % subdivisions).padStart(digits, '0')}`;
}

function formatTimecode(frame: number, { nominal, drop }: FrameRate): string {
  const counted = drop > 0 ? frame + droppedBefore(frame, nominal, drop) : frame;
  const [hours, minutes, seconds] = clockParts(Math.floor(counted / nominal)).map(twoDigits);
  return `${hours}:${minutes}:${seconds}${drop > 0 ? ';' : ':'}${twoDigits(counted % nominal)}`;
}

/** The number of frame numbers that drop-frame timecode has skipped up to a frame. */
function droppedBefore(frame: number, nominal: number, drop: number): number {
  const framesPerMinute = nominal * 60 - drop;
  const framesPerTenMinutes = framesPerMinute * 10 + drop;
  const tens = Math.floor(frame / framesPerTenMinutes);
  const rest = frame % framesPerTenMinutes;
  const minutes = rest > drop ? Math.floor((rest - drop) / framesPerMinute) : 0;
  return drop * (9 * tens + minutes);
}

function parsePositive(text: string, rate: number, format: string, options: TimeOptions): number {
  if (format === 'samples' && /^\d+$/.test(text)) return Number(text);
  const frameRate = frameRateOf(format, options.fps);
  const timecode = frameRate && /^(\d+):(\d+):(\d+)[:;.](\d+)$/.exec(text);
  if (timecode) {
    const [hours, minutes, seconds, frames] = timecode.slice(1).map(Number);
    return (timecodeFrame(hours * 60 + minutes, seconds, frames, frameRate) / frameRate.real) * rate;
  }
  const bars = format === 'bars' && /^(\d+)(?::(\d+)(?:\.(\d+))?)?$/.exec(text);
  if (bars) {
    const { beatsPerBar, first } = barFormat(options);
    const [, bar, beat = first, ticks = ''] = bars;
    const beats = (Number(bar) - first) * beatsPerBar + Number(beat) - first + beatFraction(ticks, options);
    return beats * getBeatSeconds(options) * rate;
  }
  return parseClock(text) * rate;
}

function timecodeFrame(minutes: number, seconds: number, frames: number, rate: FrameRate): number {
  const dropped = rate.drop * (minutes - Math.floor(minutes / 10));
  return (minutes * 60 + seconds) * rate.nominal + frames - dropped;
}

/** Converts the digits of ticks to a fraction of a beat. With decimal ticks, ".5" is half a beat. */
function beatFraction(ticks: string, options: TimeOptions): number {
  const { subdivisions, digits } = barFormat(options);
  if (/^10+$/.test(String(subdivisions))) {
    if (ticks.length < digits) return Number(`0.${ticks}`);
    ticks = ticks.slice(0, digits);
  }
  return Math.min(Number(ticks), subdivisions - 1) / subdivisions;
}

function barFormat({ beatsPerBar, subdivisions, isLength }: TimeOptions) {
  const ticks = Math.max(1, Math.round(positiveOr(subdivisions, 100)));
  return {
    beatsPerBar: positiveOr(beatsPerBar, 4),
    subdivisions: ticks,
    /** The number of digits of the ticks. */
    digits: Math.max(2, String(ticks - 1).length),
    /** The number of the first bar and beat. */
    first: isLength ? 0 : 1,
  };
}

function frameRateOf(format: string, fps: number | undefined): FrameRate | null {
  const known = frameRates.get(format);
  if (known) return known;
  if (format === 'frames') {
    const real = Math.min(240, Math.max(1, Number(fps) || 30));
    return { nominal: Math.round(real), real, drop: 0 };
  }
  if (!format.startsWith('smpte')) return null;
  const rate = Number(format.slice('smpte'.length)) || 30;
  return { nominal: rate, real: rate, drop: 0 };
}

function positiveOr(value: number | undefined, fallback: number): number {
  return value !== undefined && value > 0 ? value : fallback;
}
