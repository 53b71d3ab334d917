/**
 * What was typed, with the signs that numbers are written with here. Japanese keyboards type "ー１２．５" and Arabic ones
 * "١٢٫٥", and copied texts may have a true minus sign.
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
 * A typed number and what follows it, such as a unit. NaN where no number leads. The number block of half of the world
 * types a comma.
 */
export function parseQuantity(text: string): [value: number, rest: string] {
  const typed = normalizeDigits(text).replace(',', '.');
  const parts = /^([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)\s*(.*)$/i.exec(typed);
  return parts ? [Number(parts[1]), parts[2]] : [Number.NaN, typed];
}

/** The same where nothing but a unit may follow: "-2,5 dB" is -2.5, and "1:30" is no number. */
export function parseNumber(text: string): number {
  const [value, rest] = parseQuantity(text);
  return /\d/.test(rest) ? Number.NaN : value;
}

/** The seconds in "90", "1:30" or "1:02:03,5"; NaN for what is no such time. */
export function parseClock(text: string): number {
  const time = normalizeDigits(text).replace(',', '.');
  if (!/^(\d+:){0,2}(\d+\.?\d*|\.\d+)$/.test(time)) return Number.NaN;
  return time.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0);
}

/** Whole numbers have no decimals: "44,100", "44.100" and "44 100" are the same. */
export function parseWholeNumber(text: string): number {
  return parseNumber(normalizeDigits(text).replace(/(?<=\d)[.,'’\s](?=\d{3}(?!\d))/g, ''));
}
