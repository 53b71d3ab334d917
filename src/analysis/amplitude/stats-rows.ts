import { formatReading, gainToDb } from '../../core/decibels';
import type { ChannelStats } from '../../engine/analysis/messages';
import type { AmplitudeStats } from './scan';
import { type AmplitudeStatsSettings, referenceOffset } from './settings';

/** A row of the table, with a text for each channel or a single one for all. */
export interface StatsRow {
  readonly label: string;
  readonly texts: readonly string[];
}

/** Formats the results of a scan. RMS levels are relative to the 0 dB reference in the settings. */
export function amplitudeStatsRows(
  { channels, loudness }: AmplitudeStats,
  settings: AmplitudeStatsSettings,
): StatsRow[] {
  const offset = referenceOffset(settings);
  const level = (gain: number, unit = 'dB') => `${formatReading(gainToDb(gain))} ${unit}`;
  const rms = (gain: number) => `${formatReading(gainToDb(gain) + offset)} dB`;
  const each = (label: string, text: (stats: ChannelStats, channel: number) => string): StatsRow => ({
    label,
    texts: channels.map(text),
  });
  const all = (label: string, text: string): StatsRow => ({ label, texts: [text] });
  return [
    each('Peak Amplitude', ({ frames, min, max }) =>
      level(frames > 0 ? Math.max(Math.abs(min), Math.abs(max)) : 0),
    ),
    each('True Peak Amplitude', (_, channel) => level(loudness.truePeak[channel], 'dBTP')),
    each('Possibly Clipped Samples', ({ clipped }) => String(clipped)),
    each('DC Offset', ({ sum, frames }) => `${formatReading((sum / Math.max(1, frames)) * 100, 3)} %`),
    each('Minimum Sample Value', ({ min, frames }) => (frames > 0 ? formatReading(min, 5) : '0')),
    each('Maximum Sample Value', ({ max, frames }) => (frames > 0 ? formatReading(max, 5) : '0')),
    each('Minimum RMS Amplitude', ({ rmsMin, rmsCount }) => rms(rmsCount > 0 ? rmsMin : 0)),
    each('Maximum RMS Amplitude', ({ rmsMax }) => rms(rmsMax)),
    each('Average RMS Amplitude', ({ rmsSum, rmsCount }) => rms(rmsCount > 0 ? rmsSum / rmsCount : 0)),
    each('Total RMS Amplitude', ({ sq, frames }) => rms(Math.sqrt(sq / Math.max(1, frames)))),
    each('Dynamic Range', ({ rmsMin, rmsMax, rmsCount }) =>
      rmsCount > 0 && rmsMin > 0 ? level(rmsMax / rmsMin) : '∞ dB',
    ),
    each('Measured Bit Depth', ({ bits }) => depthNames[bits] ?? String(bits)),
    all('Integrated Loudness', `${formatReading(loudness.integrated)} LUFS`),
    all('Loudness Range', `${formatReading(loudness.range)} LU`),
    all('Maximum Momentary Loudness', `${formatReading(loudness.maxMomentary)} LUFS`),
    all('Maximum Short-Term Loudness', `${formatReading(loudness.maxShortTerm)} LUFS`),
  ];
}

const depthNames: Readonly<Record<number, string>> = { 0: 'Silent', 32: '32 (float)' };

const surroundNames = ['Left', 'Right', 'Center', 'LFE', 'Left Surround', 'Right Surround'];

export function channelNames(count: number): string[] {
  if (count === 1) return ['Mono'];
  return Array.from({ length: count }, (_, channel) => surroundNames[channel] ?? `Channel ${channel + 1}`);
}
