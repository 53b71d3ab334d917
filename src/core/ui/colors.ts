/** Red, green, blue and alpha, each 0 to 1. */
export type Color = readonly [red: number, green: number, blue: number, alpha: number];

const cssVarCache = new Map<string, string>();
globalThis.addEventListener?.('themechange', () => cssVarCache.clear());

/**
 * Returns a theme colour or another CSS variable, such as "--accent". Cached, so that drawing code can call it in every
 * frame.
 */
export function readCssVar(name: string): string {
  let value = cssVarCache.get(name);
  if (value === undefined) {
    value = getComputedStyle(document.documentElement).getPropertyValue(name).trim();
    cssVarCache.set(name, value);
  }
  return value;
}

/** Parses "#rgb", "#rrggbb", "#rrggbbaa" and rgb() colours. Anything else is opaque black. */
export function parseCssColor(text = ''): Color {
  const hex = /^#([0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i.exec(text.trim())?.[1];
  if (hex) {
    const digits = (hex.length === 3 ? hex.replace(/./g, '$&$&') : hex).padEnd(8, 'f');
    const byte = (index: number) => Number.parseInt(digits.slice(index * 2, index * 2 + 2), 16) / 255;
    return [byte(0), byte(1), byte(2), byte(3)];
  }
  const inside = /rgba?\(([^)]*)\)/.exec(text)?.[1];
  if (!inside) return [0, 0, 0, 1];
  const [red = 0, green = 0, blue = 0, alpha = 1] = inside
    .split(/[\s,/]+/)
    .filter(Boolean)
    .map(Number);
  return [red / 255, green / 255, blue / 255, alpha];
}

/** "#rrggbb". Alpha is left out. */
export function formatHexColor([red, green, blue]: Color): string {
  const byte = (channel: number) => Math.min(255, Math.max(0, Math.round(channel * 255)));
  return `#${[red, green, blue].map((channel) => byte(channel).toString(16).padStart(2, '0')).join('')}`;
}

/** Interpolates between two colours. Returns "#rrggbb". */
export function mixColors(from: Color, to: Color, share: number): string {
  const [red, green, blue] = from.map((channel, index) => channel + (to[index] - channel) * share);
  return formatHexColor([red, green, blue, 1]);
}

export function formatRgba([red, green, blue]: Color, alpha: number): string {
  const bytes = [red, green, blue].map((channel) => Math.round(channel * 255));
  return `rgba(${[...bytes, alpha].join(', ')})`;
}
