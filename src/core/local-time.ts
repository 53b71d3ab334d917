import { twoDigits } from './numbers';

/** "2026-03-09", as the user's calendar has it. */
export function formatLocalDate(date: Date): string {
  return [date.getFullYear(), ...[date.getMonth() + 1, date.getDate()].map(twoDigits)].join('-');
}

/** "08:05:00", as the user's clock has it. */
export function formatLocalTime(date: Date): string {
  return [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':');
}
