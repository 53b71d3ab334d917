/*
 * Defines the commands that change the look of the level meters, and the order of the panel's
 * menu. The commands write to the preferences, and the choices read them back through
 * readMeterSettings for their check marks. The menu names commands by id, so an id has to be
 * changed in both lists, except for the ranges, which both take from meterRanges.
 */
import type { Command } from '../core/command';
import { switchCommand } from '../core/setting-switch';
import { type MeterSettings, meterRanges, readMeterSettings } from './meter-layout';

export const meterCommands: Command[] = [
  { id: 'meter.reset', label: 'Reset Indicators', run: (app) => app.resetMeters?.() },
  switchCommand('meter.valleys', 'Show Valleys', 'meterValleys'),
  switchCommand('meter.gradient', 'Show Color Gradient', 'meterGradient'),
  switchCommand('meter.led', 'Show LED Meters', 'meterLed'),
  ...meterRanges.map((range) => choiceCommand(`meter.range${range}`, `${range} dB Range`, { range })),
  choiceCommand('meter.dynamicPeaks', 'Dynamic Peaks', { peaks: 'dynamic' }),
  choiceCommand('meter.staticPeaks', 'Static Peaks', { peaks: 'static' }),
  choiceCommand('meter.orientAuto', 'Automatic Orientation', { orientation: 'auto' }),
  choiceCommand('meter.orientHorizontal', 'Horizontal', { orientation: 'horizontal' }),
  choiceCommand('meter.orientVertical', 'Vertical', { orientation: 'vertical' }),
];

/** The menu of the Levels panel. */
export const meterMenu: string[] = [
  ...['transport.meterInput', '-', 'meter.reset', 'meter.valleys', 'meter.gradient', 'meter.led', '-'],
  ...meterRanges.map((range) => `meter.range${range}`),
  ...['-', 'meter.dynamicPeaks', 'meter.staticPeaks', '-'],
  ...['meter.orientAuto', 'meter.orientHorizontal', 'meter.orientVertical'],
];

/**
 * Maps the names in MeterSettings to the keys of the stored preferences.
 */
const settingKeys = { range: 'meterRange', peaks: 'meterPeaks', orientation: 'meterOrientation' } as const;

/** A command for one of several exclusive choices. */
function choiceCommand(
  id: string,
  label: string,
  choice: Partial<Pick<MeterSettings, keyof typeof settingKeys>>,
): Command {
  // Only the first entry is used, so a choice must have exactly one.
  const [[name, value]] = Object.entries(choice) as [keyof typeof settingKeys, never][];
  return {
    id,
    label,
    // Compares the setting that is in effect, not the stored one: with an invalid range of 50, the
    // command for 60 dB is checked.
    checked: ({ prefs }) => readMeterSettings(prefs)[name] === value,
    run: ({ prefs }) => prefs.set(settingKeys[name], value),
  };
}
