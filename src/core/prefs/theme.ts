import type { Prefs } from '../prefs';
import { oncePerFrame } from '../ui/frames';
import { buildThemeTokens, type ResolvedTheme, readBrightness, themeTokens } from './theme-colors';

const systemIsDark = globalThis.matchMedia?.('(prefers-color-scheme: dark)');
const themeKeys = new Set(['theme', 'accentColor', 'waveColors', 'uiBrightness']);
let appliedKey = '';

/**
 * Puts the theme and the user's colours on the page and keeps them as the settings and the system say.
 * Whoever paints with colours of the theme reads them again and paints anew on the window event "themechange", which may
 * come more than once for a single change.
 */
export function installTheme(prefs: Prefs): void {
  if (!globalThis.document) return;
  setTheme(prefs.get('theme'));
  applyTheme(prefs);
  prefs.on('change', (key) => {
    if (key === 'theme') setTheme(prefs.get('theme'));
    if (themeKeys.has(key)) applyTheme(prefs);
  });
  systemIsDark?.addEventListener('change', () => {
    if (prefs.get('theme') === 'system') setTheme('system');
  });
  addEventListener('themechange', () => applyTheme(prefs));
  // When the system resets the GPU, all that was painted is gone. Each canvas tells.
  const repaint = oncePerFrame(() => dispatchEvent(new Event('themechange')));
  addEventListener('contextrestored', repaint, { capture: true });
}

/** Chooses the style sheet's dark or light colours: "dark", "light", or "system" to do as the system does. */
export function setTheme(theme: string): void {
  const dark = theme === 'dark' || (theme === 'system' && systemIsDark?.matches);
  const { dataset } = document.documentElement;
  dataset.theme = theme;
  dataset.themeResolved = dark ? 'dark' : 'light';
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', dark ? '#161616' : '#d4d4d4');
  dispatchEvent(new Event('themechange'));
}

export function getResolvedTheme(): ResolvedTheme {
  return document.documentElement.dataset.themeResolved === 'light' ? 'light' : 'dark';
}

/** Lays the user's own colours over the style sheet's. Does nothing when they are there already. */
export function applyTheme(prefs: Prefs): void {
  const theme = getResolvedTheme();
  const key = JSON.stringify([
    theme,
    prefs.get('accentColor'),
    prefs.get('waveColors'),
    readBrightness(prefs),
  ]);
  if (key === appliedKey) return;
  appliedKey = key;
  const { style } = document.documentElement;
  for (const token of themeTokens) style.removeProperty(token);
  const base = getComputedStyle(document.documentElement);
  const tokens = buildThemeTokens(prefs, theme, (token) => base.getPropertyValue(token).trim());
  for (const [token, value] of Object.entries(tokens)) style.setProperty(token, value);
  dispatchEvent(new Event('themechange'));
}
