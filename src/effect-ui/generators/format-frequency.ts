/** Formats a frequency with about three digits, such as "55.5 Hz", "440 Hz", "1.5 kHz" and "12 kHz". */
export function formatFrequency(frequency: number): string {
  const kilo = frequency >= 1000;
  const value = kilo ? frequency / 1000 : frequency;
  const decimals = kilo ? (value < 10 ? 2 : 1) : value < 100 ? 1 : 0;
  return `${Number(value.toFixed(decimals))} ${kilo ? 'kHz' : 'Hz'}`;
}
