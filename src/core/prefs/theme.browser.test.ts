import { expect, test, vi } from 'vitest';
import '../../styles/base.css';
import { Prefs } from '../prefs';
import { readCssVar } from '../ui/colors';
import { buildElement } from '../ui/element';
import { installTheme } from './theme';
import { accentColors } from './theme-colors';

test('a change of theme or colour sends "themechange", one without an effect sends none', () => {
  const prefs = new Prefs(null);
  prefs.set('theme', 'dark');
  installTheme(prefs);
  const seen = vi.fn(() => readCssVar('--accent'));
  addEventListener('themechange', seen);
  prefs.set('accentColor', 'violet');
  expect(seen).toHaveLastReturnedWith('#8f6cf0');
  seen.mockClear();
  prefs.set('accentColor', 'violet');
  prefs.set('waveColorPresets', []);
  expect(seen).not.toHaveBeenCalled();
  prefs.set('theme', 'light');
  expect(seen).toHaveLastReturnedWith('#6d48d8');
  expect(readCssVar('--bg-app')).toBe('#d4d4d4');
  prefs.set('accentColor', 'blue');
  expect(readCssVar('--accent')).toBe('#1473e6');
  removeEventListener('themechange', seen);
});

test('white text is legible on every accent colour, in both themes', () => {
  const prefs = new Prefs(null);
  installTheme(prefs);
  const button = buildElement('button.button.primary', 'OK');
  document.body.append(button);
  for (const theme of ['dark', 'light']) {
    prefs.set('theme', theme);
    for (const { id } of accentColors) {
      prefs.set('accentColor', id);
      // The browser returns "color(xyz-d65 x y z)", and y is the luminance.
      const luminance = Number(getComputedStyle(button).backgroundColor.split(' ')[2]);
      expect(1.05 / (luminance + 0.05), `${id}, ${theme}`).toBeGreaterThan(4.5);
    }
  }
  button.remove();
});
