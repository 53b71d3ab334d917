import { parseCssColor } from '../../core/ui/colors';

type Stop = readonly [position: number, color: string];

interface SpectralColorMap {
  readonly label: string;
  readonly stops: readonly Stop[];
}

/** Gradients from silence to full level, for the dark theme. */
export const spectralColorMaps: Readonly<Record<string, SpectralColorMap>> = {
  ember: {
    label: 'Ember',
    stops: [
      [0, '#05040c'],
      [0.18, '#24104a'],
      [0.38, '#5f1a78'],
      [0.56, '#a8306a'],
      [0.72, '#e2563f'],
      [0.87, '#f9a33a'],
      [1, '#fdf2b4'],
    ],
  },
  ocean: {
    label: 'Ocean',
    stops: [
      [0, '#03060c'],
      [0.2, '#0b2148'],
      [0.42, '#11507e'],
      [0.62, '#1b8a9c'],
      [0.8, '#4cc3b0'],
      [1, '#e8fbf0'],
    ],
  },
  aurora: {
    label: 'Aurora',
    stops: [
      [0, '#040806'],
      [0.22, '#0c2d22'],
      [0.45, '#1e6b3e'],
      [0.66, '#5fa83a'],
      [0.84, '#c8d84a'],
      [1, '#fbf8d8'],
    ],
  },
  mono: {
    label: 'Monochrome',
    stops: [
      [0, '#000000'],
      [1, '#ffffff'],
    ],
  },
};

/** In the light theme, levels below `fadeRange` fade into this grey. */
const lightBackground = 251;
const fadeRange = 0.25;

const tableCache = new Map<string, Uint8Array>();

/** Interpolates the colour at a level from 0 to 1. Each component is from 0 to 255. Unknown maps count as "ember". */
export function colorMapAt(map: string, position: number): [red: number, green: number, blue: number] {
  const { stops } = Object.hasOwn(spectralColorMaps, map) ? spectralColorMaps[map] : spectralColorMaps.ember;
  const at = Math.min(1, Math.max(0, position));
  const next = Math.max(
    1,
    stops.findIndex(([stop]) => stop >= at),
  );
  const [from, fromColor] = stops[next - 1];
  const [to, toColor] = stops[next];
  const share = (at - from) / (to - from);
  const start = parseCssColor(fromColor);
  const end = parseCssColor(toColor);
  const channel = (i: number) => Math.round(255 * (start[i] + share * (end[i] - start[i])));
  return [channel(0), channel(1), channel(2)];
}

/** Returns the colours of 256 levels as RGBA, cached. The light theme inverts the map: loud sound is dark on white. */
export function colorLookupTable(map: string, light: boolean): Uint8Array {
  const key = `${map}/${light}`;
  let table = tableCache.get(key);
  if (!table) {
    table = new Uint8Array(1024).fill(255);
    for (let i = 0; i < 256; i++) {
      const x = i / 255;
      const color = colorMapAt(map, light ? 1 - x : x);
      const fade = light ? Math.max(0, 1 - x / fadeRange) : 0;
      table.set(
        color.map((channel) => Math.round(channel + fade * (lightBackground - channel))),
        i * 4,
      );
    }
    tableCache.set(key, table);
  }
  return table;
}
