import { twoDigits } from '../numbers';
import type { Prefs } from '../prefs';
import { normalizeDigits, parseClock } from './number-text';

/** Musical time and the custom frame rate, for turning frames into text and back. */
export interface TimeOptions {
  /** Beats a minute. */
  tempo?: number;
  beatsPerBar?: number;
  /** The note value of a beat: 4 is a quarter. */
  beatNote?: number;
  /** Ticks a beat. */
  subdivisions?: number;
  /** The custom frame rate. */
  fps?: number;
  /** It is a length: two bars are 2:0.00, where the place two bars after the start is 3:1.00. */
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

/** The settings that change how times read. Whoever shows a time draws it again when one changes. */
export const timeFormatPrefKeys: ReadonlySet<string> = new Set([
  'timeFormat',
  'tempo',
  'beatsPerBar',
  'beatNote',
  'subdivisions',
  'customFps',
]);

/** The format after or, with a step of -1, before another one, all around. */
export function neighbourTimeFormat(id: string, step: 1 | -1): TimeFormat {
  const index = Math.max(
    0,
    timeFormats.findIndex((format) => format.id === id),
  );
  return timeFormats.at((index + step) % timeFormats.length)!;
}

interface FrameRate {
  /** Frames counted in a timecode second. */
  nominal: number;
  /** Frames in a real second. */
  real: number;
  /** Frame numbers left out at the start of every minute but each tenth. */
  drop: number;
}

const frameRates = new Map<string, FrameRate>([
  ['smpte2398', { nominal: 24, real: 24000 / 1001, drop: 0 }],
  ['smpte2997', { nominal: 30, real: 30000 / 1001, drop: 0 }],
  ['smpte2997df', { nominal: 30, real: 30000 / 1001, drop: 2 }],
  ['smpte5994', { nominal: 60, real: 60000 / 1001, drop: 0 }],
  ['smpte5994df', { nominal: 60, real: 60000 / 1001, drop: 4 }],
]);

/** Keeps a count that lies exactly on a boundary from falling below it. */
const boundarySlack = 1e-6;

/** A position or length in frames as text in one of the `timeFormats`. */
export function formatTimeText(
  frames: number,
  rate: number,
  format = 'decimal',
  options: TimeOptions = {},
): string {
  const sign = frames < 0 ? '-' : '';
  return sign + formatPositive(Math.abs(frames), rate, format, options);
}

/** Reads what a person typed: the format's own notation, or plain seconds or minutes. NaN if neither. */
export function parseTimeText(
  text: string,
  rate: number,
  format = 'decimal',
  options: TimeOptions = {},
): number {
  // The number block of half of the world types a comma. Only samples have no decimals.
  const typed = normalizeDigits(text);
  const trimmed = (format === 'samples' ? typed.replace(/,(?=\d{3}(?!\d))/g, '') : typed).replace(',', '.');
  const negative = trimmed.startsWith('-');
  const frames = parsePositive(negative ? trimmed.slice(1) : trimmed, rate, format, options);
  return Math.round(negative ? -frames : frames);
}

/** How long a beat lasts, in seconds. */
export function getBeatSeconds({ tempo, beatNote }: TimeOptions): number {
  return ((60 / positive(tempo, 120)) * 4) / positive(beatNote, 4);
}

/** Video frames a second in the current time format, for snapping to them. */
export function getTimeFormatFrameRate(prefs: Prefs): number {
  return frameRateOf(prefs.get('timeFormat'), prefs.get('customFps'))?.real ?? 30;
}

function formatPositive(frames: number, rate: number, format: string, options: TimeOptions): string {
  if (format === 'samples') return String(Math.round(frames));
  // Typed times fall between samples; half a sample more brings each back to what was typed.
  const reached = (frames + 0.5) / rate;
  if (format === 'bars') return formatBars(reached, options);
  const frameRate = frameRateOf(format, options.fps);
  if (frameRate) return formatTimecode(Math.floor(reached * frameRate.real + boundarySlack), frameRate);
  const ms = Math.round((frames / rate) * 1000);
  const seconds = Math.floor(ms / 1000);
  const fraction = String(ms % 1000).padStart(3, '0');
  if (format === 'compact') return `${clockParts(seconds).map(twoDigits).join(':')}.${fraction}`;
  return `${formatClock(seconds)}.${fraction}`;
}

/** How wide a time is written, in ems. Digits take about twice as much as what stands between them. */
export function timeTextWidth(time: string): number {
  const digits = time.replace(/\D/g, '').length;
  return digits * 0.64 + (time.length - digits) * 0.34;
}

/** Whole seconds as m:ss, or h:mm:ss from one hour on. */
export function formatClock(seconds: number): string {
  const [hours, minutes, rest] = clockParts(seconds);
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${twoDigits(rest)}` : `${minutes}:${twoDigits(rest)}`;
}

function clockParts(seconds: number): [hours: number, minutes: number, seconds: number] {
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
}

function formatBars(seconds: number, options: TimeOptions): string {
  const { beatsPerBar, subdivisions, digits, first } = meter(options);
  const ticks = Math.floor((seconds / getBeatSeconds(options)) * subdivisions + boundarySlack);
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

/** How many frame numbers were left out up to the frame. */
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
    const { beatsPerBar, first } = meter(options);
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

/** The part of a beat that tick digits stand for. With decimal ticks, ".5" is half a beat. */
function beatFraction(ticks: string, options: TimeOptions): number {
  const { subdivisions, digits } = meter(options);
  if (/^10+$/.test(String(subdivisions))) {
    if (ticks.length < digits) return Number(`0.${ticks}`);
    ticks = ticks.slice(0, digits);
  }
  return Math.min(Number(ticks), subdivisions - 1) / subdivisions;
}

function meter({ beatsPerBar, subdivisions, isLength }: TimeOptions) {
  const ticks = Math.max(1, Math.round(positive(subdivisions, 100)));
  return {
    beatsPerBar: positive(beatsPerBar, 4),
    subdivisions: ticks,
    /** How many digits the tick field has. */
    digits: Math.max(2, String(ticks - 1).length),
    /** What bars and beats are counted from. */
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

function positive(value: number | undefined, fallback: number): number {
  return value !== undefined && value > 0 ? value : fallback;
}
