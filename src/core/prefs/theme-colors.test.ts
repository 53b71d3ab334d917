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
  ['the accent that the style sheet has', 'light', { accentColor: 'blue' }, {}],
  ['more light', 'light', { uiBrightness: 50 }, { '--bg-app': '#dadada' }],
  ['less light', 'light', { uiBrightness: -100.4 }, { '--bg-app': '#949494' }],
  ['less light in the dark', 'dark', { uiBrightness: -100 }, { '--bg-app': '#404040' }],
  ['colours that are none', 'dark', { waveColors: { wave: 'red', cue: '', cd: '#abcd', cart: 7 } }, {}],
  ['a short colour', 'dark', { waveColors: { wave: '#FA0' } }, { '--wave': '#fa0', '--wave-dim': '#764f03' }],
])('%s', (_name, theme, settings, expected) => {
  const prefs = new Prefs(null);
  Object.assign(prefs.values, settings);
  const readBase = (token: string) => (token === '--bg-app' ? '#d4d4d4' : '');
  expect(buildThemeTokens(prefs, theme, readBase)).toEqual(expected);
});

test('the colour of the playhead wins over the accent', () => {
  const prefs = new Prefs(null);
  prefs.set('accentColor', 'violet');
  prefs.set('waveColors', phosphor);
  const tokens = buildThemeTokens(prefs, 'dark', () => '');
  expect(tokens).toMatchObject({ '--accent': '#8f6cf0', '--wave-dim': '#216d4f', '--cti': '#ff5a4e' });
});
