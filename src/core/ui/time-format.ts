/** Musical time and the custom frame rate, for turning frames into text and back. */
export interface TimeOptions {
  tempo?: number;
  beatsPerBar?: number;
  beatNote?: number;
  subdivisions?: number;
  fps?: number;
}

export function getBeatSeconds({ tempo, beatNote }: TimeOptions): number {
  return ((60 / (tempo || 120)) * 4) / (beatNote || 4);
}

export function formatTimeText(
  frames: number,
  rate: number,
  _format = 'decimal',
  _options: TimeOptions = {},
): string {
  const ms = Math.round((Math.abs(frames) / rate) * 1000);
  return `${Math.floor(ms / 60000)}:${((ms / 1000) % 60).toFixed(3).padStart(6, '0')}`;
}
