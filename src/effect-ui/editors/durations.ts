import { twoDigits } from '../../core/numbers';
import { parseClock } from '../../core/ui/number-text';

/** "1:15.500", "1:02:05.000" */
export function formatDurationText(seconds: number): string {
  // In whole milliseconds, since seconds could be rounded to 60.
  const total = Math.round(Math.max(0, seconds) * 1000);
  const hours = Math.floor(total / 3_600_000);
  const minutes = Math.floor(total / 60_000) % 60;
  const rest = ((total % 60_000) / 1000).toFixed(3).padStart(6, '0');
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`;
}

/** Parses "1:30", "1:00:00" or "12.5 s" to seconds. NaN: no duration. */
export function parseDurationText(text: string): number {
  return parseClock(text.trim().replace(/\s*s$/i, ''));
}
