import { expect, test } from 'vitest';
import { Prefs } from '../prefs';
import { buildThemeTokens, editorColorPresets, type ResolvedTheme } from './theme-colors';

const phosphor = editorColorPresets.find(({ name }) => name === 'Phosphor');

test.each<[string, ResolvedTheme, Record<string, unknown>, Record<string, string>]>([
  [
    'an accent',
    'dark',
    { accentColor: 'violet' },
    {
      '--accent': '#8f6cf0',
      '--accent-strong': '#a386f3',
      '--accent-soft': 'rgba(143, 108, 240, 0.22)',
      '--hot': '#a386f3',
      '--focus': '#ab91f4',
      '--cti': '#8f6cf0',
    },
  ],
  ['the default accent', 'light', { accentColor: 'blue' }, {}],
  ['a higher brightness', 'light', { uiBrightness: 50 }, { '--bg-app': '#dadada' }],
  ['a lower brightness', 'light', { uiBrightness: -100.4 }, { '--bg-app': '#949494' }],
  ['a lower brightness in the dark theme', 'dark', { uiBrightness: -100 }, { '--bg-app': '#404040' }],
  ['invalid colours', 'dark', { waveColors: { wave: 'red', cue: '', cd: '#abcd', cart: 7 } }, {}],
  [
    'a colour of three digits',
    'dark',
    { waveColors: { wave: '#FA0' } },
    { '--wave': '#fa0', '--wave-dim': '#764f03' },
  ],
])('%s', (_name, theme, settings, expected) => {
  const prefs = new Prefs(null);
  Object.assign(prefs.values, settings);
  const readBase = (token: string) => (token === '--bg-app' ? '#d4d4d4' : '');
  expect(buildThemeTokens(prefs, theme, readBase)).toEqual(expected);
});

test('a custom playhead colour overrides the accent', () => {
  const prefs = new Prefs(null);
  prefs.set('accentColor', 'violet');
  prefs.set('waveColors', phosphor);
  const tokens = buildThemeTokens(prefs, 'dark', () => '');
  expect(tokens).toMatchObject({ '--accent': '#8f6cf0', '--wave-dim': '#216d4f', '--cti': '#ff5a4e' });
});
