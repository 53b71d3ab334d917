/** "55.5 Hz", "440 Hz", "1.5 kHz", "12 kHz": as exact as the ear needs it. */
export function formatFrequency(frequency: number): string {
  const kilo = frequency >= 1000;
  const value = kilo ? frequency / 1000 : frequency;
  const decimals = kilo ? (value < 10 ? 2 : 1) : value < 100 ? 1 : 0;
  return `${Number(value.toFixed(decimals))} ${kilo ? 'kHz' : 'Hz'}`;
}
