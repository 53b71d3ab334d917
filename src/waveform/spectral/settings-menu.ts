/*
 * Builds the menu of the spectral display from the current preferences and opens it at a button.
 * Submenus of choices write a single setting when run, while entries given as an id refer to
 * commands defined elsewhere. The check marks are computed when the menu is built, so it is built
 * anew for each opening.
 */
import type { App } from '../../core/app';
import { buildMenuItems, type MenuEntry } from '../../core/ui/menu-items';
import { spectralColorMaps } from './color-maps';
import {
  getSpectralSettings,
  type SpectralSettings,
  setSpectralSettings,
  spectralCeilingChoices,
  spectralFftSizes,
  spectralFloorChoices,
  spectralWindows,
} from './settings';

/** Opens the settings of the spectral display as a menu beside the button. */
export function openSpectralSettingsMenu(app: App, anchor: HTMLElement): void {
  const { left, bottom } = anchor.getBoundingClientRect();
  app.openMenu(buildMenuItems(app, spectralSettingsMenu(app)), {
    x: left - 200,
    y: bottom + 2,
    anchor,
    label: 'Spectral display settings',
  });
}

function spectralSettingsMenu(app: App): MenuEntry[] {
  const { prefs } = app;
  // These are the corrected settings, so an invalid stored value still checks an entry: an unknown
  // FFT size checks 2048.
  const settings = getSpectralSettings(prefs);
  // `Key` ties the values of the choices to the type of their setting. Windows, for example, are
  // stored by index, not by name.
  const choice = <Key extends keyof SpectralSettings>(
    label: string,
    key: Key,
    choices: readonly (readonly [value: SpectralSettings[Key], label: string])[],
  ): MenuEntry => ({
    label,
    submenu: choices.map(([value, name]) => ({
      label: name,
      checked: settings[key] === value,
      // Passes only the changed key, which is merged into the stored settings, so the other ones
      // are kept.
      run: () => setSpectralSettings(prefs, { [key]: value }),
    })),
  });
  const decibels = (levels: readonly number[]) => levels.map((level) => [level, `${level} dB`] as const);
  return [
    choice(
      'Color Map',
      'map',
      Object.entries(spectralColorMaps).map(([key, { label }]) => [key, label]),
    ),
    { label: 'Frequency Scale', submenu: ['view.specLog', 'view.specLinear'] },
    choice(
      'Resolution',
      'fft',
      spectralFftSizes.map((size) => [size, `${size} bands`]),
    ),
    choice(
      'Window',
      'window',
      spectralWindows.map((name, number) => [number, name]),
    ),
    choice('Range Floor', 'minDb', decibels(spectralFloorChoices)),
    choice('Range Ceiling', 'maxDb', decibels(spectralCeilingChoices)),
    '-',
    'view.zoomInFreq',
    'view.zoomOutFreq',
    { id: 'view.zoomFullFreq', label: 'Show All Frequencies' },
    '-',
    { id: 'view.spectralPitch', label: 'Show Pitch Contour' },
    { label: 'Reset Display Settings', run: () => prefs.reset(['spectralSettings']) },
  ];
}
