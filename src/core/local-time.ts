import { twoDigits } from './numbers';

/** Formats the date in the local time zone, such as "2026-03-09". */
export function formatLocalDate(date: Date): string {
  return [date.getFullYear(), ...[date.getMonth() + 1, date.getDate()].map(twoDigits)].join('-');
}

/** Formats the time in the local time zone, such as "08:05:00". */
export function formatLocalTime(date: Date): string {
  return [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':');
}
