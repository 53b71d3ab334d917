export const metronomeSounds = [
  { id: 'beep', label: 'Beep' },
  { id: 'woodblock', label: 'Woodblock' },
  { id: 'clave', label: 'Clave' },
  { id: 'cowbell', label: 'Cowbell' },
  { id: 'hihat', label: 'Hi-Hat' },
  { id: 'rimshot', label: 'Rimshot' },
  { id: 'shaker', label: 'Shaker' },
  { id: 'sticks', label: 'Sticks' },
  { id: 'kit', label: 'Drum Kit' },
  { id: 'tick', label: 'Tick' },
] as const;

export const defaultMetronomeSound = 'beep';
