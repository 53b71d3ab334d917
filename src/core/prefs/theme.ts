import type { Prefs } from '../prefs';
import { oncePerFrame } from '../ui/animation-frames';
import { buildThemeTokens, type ResolvedTheme, readBrightness, themeTokens } from './theme-colors';

const darkModeQuery = globalThis.matchMedia?.('(prefers-color-scheme: dark)');
const themeKeys = new Set(['theme', 'accentColor', 'waveColors', 'uiBrightness']);
let appliedKey = '';

/**
 * Applies the theme and the custom colours, and updates them when the settings or the system change. Canvases redraw on
 * the window event "themechange", which may be sent more than once per change.
 */
export function installTheme(prefs: Prefs): void {
  if (!globalThis.document) return;
  setTheme(prefs.get('theme'));
  applyTheme(prefs);
  prefs.on('change', (key) => {
    if (key === 'theme') setTheme(prefs.get('theme'));
    if (themeKeys.has(key)) applyTheme(prefs);
  });
  darkModeQuery?.addEventListener('change', () => {
    if (prefs.get('theme') === 'system') setTheme('system');
  });
  addEventListener('themechange', () => applyTheme(prefs));
  // A reset of the GPU clears all canvases, and each of them gets this event.
  const repaint = oncePerFrame(() => dispatchEvent(new Event('themechange')));
  addEventListener('contextrestored', repaint, { capture: true });
}

/** Sets the theme: "dark", "light", or "system" to follow the operating system. */
export function setTheme(theme: string): void {
  const dark = theme === 'dark' || (theme === 'system' && darkModeQuery?.matches);
  const { dataset } = document.documentElement;
  dataset.theme = theme;
  dataset.themeResolved = dark ? 'dark' : 'light';
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', dark ? '#161616' : '#d4d4d4');
  dispatchEvent(new Event('themechange'));
}

export function getResolvedTheme(): ResolvedTheme {
  return document.documentElement.dataset.themeResolved === 'light' ? 'light' : 'dark';
}

/** Overrides the colours of the style sheet by the custom ones, unless they are applied already. */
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
