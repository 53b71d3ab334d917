/**
 * Converts typed digits and signs to ASCII. Japanese keyboards type "ー１２．５" and Arabic ones "١٢٫٥", and copied texts
 * may contain a true minus sign.
 */
export function normalizeDigits(text: string): string {
  return text
    .trim()
    .replace(/[！-～]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace('٫', '.')
    .replace(/^[−ー]/, '-');
}

/**
 * Parses a number with a decimal point or comma, and returns the text after it, such as a unit. NaN if there is no
 * number at the start.
 */
export function parseQuantity(text: string): [value: number, rest: string] {
  const typed = normalizeDigits(text).replace(',', '.');
  const parts = /^([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)\s*(.*)$/i.exec(typed);
  return parts ? [Number(parts[1]), parts[2]] : [Number.NaN, typed];
}

/** Parses a number that only a unit may follow: "-2,5 dB" is -2.5, and "1:30" is invalid. */
export function parseNumber(text: string): number {
  const [value, rest] = parseQuantity(text);
  return /\d/.test(rest) ? Number.NaN : value;
}

/** Parses "90", "1:30" or "1:02:03,5" as seconds. NaN if it is invalid. */
export function parseClock(text: string): number {
  const time = normalizeDigits(text).replace(',', '.');
  if (!/^(\d+:){0,2}(\d+\.?\d*|\.\d+)$/.test(time)) return Number.NaN;
  return time.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0);
}

/**
 * Parses a number in which a group of three digits is no decimal fraction: "44,100", "44.100" and "44 100" are the
 * same.
 */
export function parseWholeNumber(text: string): number {
  return parseNumber(normalizeDigits(text).replace(/(?<=\d)[.,'’\s](?=\d{3}(?!\d))/g, ''));
}
