import type { Prefs } from '../prefs';
import { isRecord } from '../setting-validators';
import { type Color, formatRgba, mixColors, parseCssColor } from '../ui/colors';

export type ResolvedTheme = 'dark' | 'light';

export interface AccentColor {
  id: string;
  label: string;
  dark: string;
  light: string;
}

/** The accent colours to choose from. */
export const accentColors: readonly AccentColor[] = [
  { id: 'blue', label: 'Blue', dark: '#2d8ceb', light: '#1473e6' },
  { id: 'violet', label: 'Violet', dark: '#8f6cf0', light: '#6d48d8' },
  { id: 'teal', label: 'Teal', dark: '#1fb5a5', light: '#0d8478' },
  { id: 'amber', label: 'Amber', dark: '#e0962b', light: '#b06a0b' },
  { id: 'rose', label: 'Rose', dark: '#e2577f', light: '#c0335c' },
  { id: 'graphite', label: 'Graphite', dark: '#8a96a8', light: '#55606f' },
];

/** The editor colours that users can set, with the CSS variable that each overrides. */
export const editorColorFields = [
  { field: 'wave', label: 'Waveform', token: '--wave' },
  { field: 'background', label: 'Waveform Background', token: '--bg-editor' },
  { field: 'selection', label: 'Selection', token: '--sel-edge' },
  { field: 'playhead', label: 'Playhead', token: '--playhead' },
  { field: 'cue', label: 'Cue Markers', token: '--marker' },
  { field: 'subclip', label: 'Subclip Markers', token: '--marker' },
  { field: 'cart', label: 'Cart Timer Markers', token: '--marker' },
  { field: 'cd', label: 'CD Track Markers', token: '--marker' },
] as const;

export type EditorColors = { [Field in (typeof editorColorFields)[number]['field']]?: string };

/** Presets of editor colours. "Theme Colors" overrides none. */
// biome-ignore format: a preset a line
export const editorColorPresets: readonly ({ name: string } & EditorColors)[] = [
  { name: 'Theme Colors' },
  { name: 'Phosphor', wave: '#46e8a8', selection: '#ffffff', background: '#030806', playhead: '#ff5a4e', cue: '#f4f4f4', subclip: '#6aa2f0', cart: '#a8f0b8', cd: '#f0c060' },
  { name: 'Deep Sea', wave: '#5cb8ff', selection: '#d6ecff', background: '#06111d', playhead: '#ffb347', cue: '#ffe08a', subclip: '#9fd0ff', cart: '#8ff0d8', cd: '#ff9fc8' },
  { name: 'Ember', wave: '#ffae4a', selection: '#fff1d9', background: '#120a02', playhead: '#4fc3ff', cue: '#fff6e0', subclip: '#ffd27a', cart: '#c7f07a', cd: '#ff8a7a' },
  { name: 'Orchid', wave: '#e28cf5', selection: '#fbe8ff', background: '#120716', playhead: '#7cf0c0', cue: '#ffffff', subclip: '#a8b8ff', cart: '#ffd0f0', cd: '#ffd27a' },
  { name: 'Ink on Paper', wave: '#24303f', selection: '#2f6fe0', background: '#fbfaf5', playhead: '#d0312d', cue: '#9a6a00', subclip: '#2f6fe0', cart: '#1f8a4c', cd: '#8a3fb0' },
];

/** The CSS variables that the Brightness setting changes. */
// biome-ignore format: reads as a list
const brightnessTokens = [
  '--bg-app', '--bg-panel', '--bg-panel-alt', '--bg-raised', '--bg-input', '--bg-hover', '--bg-active',
  '--bg-track', '--bg-track-alt', '--bg-ruler', '--border', '--border-soft', '--divider',
];

/** All CSS variables that settings may override. */
// biome-ignore format: reads as a list
export const themeTokens: readonly string[] = [
  '--accent', '--accent-strong', '--accent-soft', '--hot', '--focus', '--cti', '--bg-editor',
  '--grid', '--grid-strong', '--wave-grid',
  '--wave', '--wave-dim', '--wave-sel', '--sel-bg', '--sel-edge', '--playhead',
  '--marker', '--marker-range', '--marker-subclip', '--marker-cart', '--marker-cd',
  ...brightnessTokens,
];

const black: Color = [0, 0, 0, 1];
const white: Color = [1, 1, 1, 1];

/** Returns "#rgb" or "#rrggbb" in lower case, or null for anything else. */
export function normalizeHexColor(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return /^#([0-9a-f]{3}|[0-9a-f]{6})$/.test(text) ? text : null;
}

/** The brightness of the panels, from -100 (darker) to 100 (lighter). */
export function readBrightness(prefs: Prefs): number {
  return Math.min(100, Math.max(-100, Math.round(prefs.get('uiBrightness')))) || 0;
}

/**
 * The CSS variables that the accent, the brightness and the editor colours override. `readBase` returns the value of a
 * variable in the style sheet.
 */
export function buildThemeTokens(
  prefs: Prefs,
  theme: ResolvedTheme,
  readBase: (token: string) => string,
): Record<string, string> {
  return {
    ...accentTokens(prefs.get('accentColor'), theme),
    ...shadedTokens(readBrightness(prefs), theme, readBase),
    ...editorTokens(prefs.get('waveColors'), theme, readBase),
  };
}

function accentTokens(id: string, theme: ResolvedTheme): Record<string, string> {
  const accent = accentColors.find((entry) => entry.id === id);
  if (!accent || id === 'blue') return {};
  const dark = theme === 'dark';
  const base = parseCssColor(accent[theme]);
  const strong = dark ? mixColors(base, white, 0.18) : mixColors(base, black, 0.15);
  return {
    '--accent': accent[theme],
    '--accent-strong': strong,
    '--accent-soft': formatRgba(base, dark ? 0.22 : 0.16),
    '--hot': strong,
    '--focus': dark ? mixColors(base, white, 0.25) : accent[theme],
    '--cti': accent[theme],
  };
}

function shadedTokens(
  brightness: number,
  theme: ResolvedTheme,
  readBase: (token: string) => string,
): Record<string, string> {
  if (brightness === 0) return {};
  const strength = brightness < 0 && theme === 'dark' ? 0.7 : 0.3;
  const share = (Math.abs(brightness) / 100) * strength;
  const shaded = brightnessTokens
    .map((token) => [token, readBase(token)])
    .filter(([, base]) => base)
    .map(([token, base]) => [token, mixColors(parseCssColor(base), brightness > 0 ? white : black, share)]);
  return Object.fromEntries(shaded);
}

function editorTokens(
  stored: unknown,
  theme: ResolvedTheme,
  readBase: (token: string) => string,
): Record<string, string> {
  const { wave, background, selection, playhead, cue, subclip, cart, cd } = readEditorColors(stored);
  const dark = theme === 'dark';
  const backgroundColor = background ?? (dark ? '#050505' : '#fbfbfb');
  const customBackground = background && parseCssColor(background);
  // Grid lines get the same contrast on any background.
  const contrastColor =
    customBackground && customBackground[0] + customBackground[1] + customBackground[2] > 1.5 ? black : white;
  const grid = customBackground && mixColors(customBackground, contrastColor, 0.07);
  // On a custom background, the colours of the theme for dim and selected waveforms may be invisible.
  const waveColor = wave ?? (customBackground && readBase('--wave'));
  const selected = customBackground && mixColors(parseCssColor(waveColor), contrastColor, 0.6);
  const tokens = {
    '--bg-editor': background,
    '--grid': grid,
    '--wave-grid': grid,
    '--grid-strong': customBackground && mixColors(customBackground, contrastColor, 0.14),
    '--wave': wave,
    '--wave-dim': waveColor && mixColors(parseCssColor(waveColor), parseCssColor(backgroundColor), 0.55),
    '--wave-sel': selection ?? selected,
    '--sel-bg': selection && formatRgba(parseCssColor(selection), 0.24),
    '--sel-edge': selection && formatRgba(parseCssColor(selection), 0.6),
    '--playhead': playhead,
    '--cti': playhead,
    '--marker': cue,
    '--marker-range': cue && formatRgba(parseCssColor(cue), dark ? 0.18 : 0.16),
    '--marker-subclip': subclip,
    '--marker-cart': cart,
    '--marker-cd': cd,
  };
  return Object.fromEntries(Object.entries(tokens).filter((entry): entry is [string, string] => !!entry[1]));
}

function readEditorColors(stored: unknown): EditorColors {
  const record = isRecord(stored) ? stored : {};
  const entries = editorColorFields.map(({ field }) => [
    field,
    normalizeHexColor(record[field]) ?? undefined,
  ]);
  return Object.fromEntries(entries);
}
