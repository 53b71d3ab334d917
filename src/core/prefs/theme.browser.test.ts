import { expect, test, vi } from 'vitest';
import '../../styles/base.css';
import { Prefs } from '../prefs';
import { readCssVar } from '../ui/colors';
import { installTheme } from './theme';

test('a change of theme or colour reaches whoever paints, and one that changes nothing does not', () => {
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
