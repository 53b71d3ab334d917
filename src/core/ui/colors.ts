/** Red, green, blue and alpha, each 0 to 1. */
export type Color = readonly [red: number, green: number, blue: number, alpha: number];

const cssVars = new Map<string, string>();
globalThis.addEventListener?.('themechange', () => cssVars.clear());

/** A theme colour or other style variable, such as "--accent". Drawing code may ask on every frame. */
export function readCssVar(name: string): string {
  let value = cssVars.get(name);
  if (value === undefined) {
    value = getComputedStyle(document.documentElement).getPropertyValue(name).trim();
    cssVars.set(name, value);
  }
  return value;
}

/** Reads "#rgb", "#rrggbb", "#rrggbbaa" and rgb() texts. Anything else is opaque black. */
export function parseCssColor(text = ''): Color {
  const hex = /^#([0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i.exec(text.trim())?.[1];
  if (hex) {
    const digits = hex.length === 3 ? hex.replace(/./g, '$&$&') : hex.padEnd(8, 'f');
    const byte = (index: number) => Number.parseInt(digits.slice(index * 2, index * 2 + 2) || 'ff', 16) / 255;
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
