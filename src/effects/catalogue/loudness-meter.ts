/*
 * Describes the loudness meter to the effect system as data: a table of standards, the parameters
 * the user sees and the presets. The table feeds both of the latter, since the standard choice
 * takes its labels from it and the presets copy their targets from its rows. The position of a row
 * is what the choice and the presets store, so the order of the table is part of its meaning.
 */
import { defineEffect } from '../definition';
import { choiceParam, numberParam } from '../params';

export interface LoudnessStandard {
  readonly label: string;
  /** In LUFS. Absent: the user sets the target and the ceiling. */
  readonly target?: number;
  /** In dBTP. */
  readonly peakCeiling?: number;
}

export const loudnessStandards: readonly LoudnessStandard[] = [
  { label: 'EBU R128 (-23 LUFS)', target: -23, peakCeiling: -1 },
  { label: 'ATSC A/85 (-24 LKFS)', target: -24, peakCeiling: -2 },
  { label: 'Music streaming (-14 LUFS)', target: -14, peakCeiling: -1 },
  { label: 'Podcast (-16 LUFS)', target: -16, peakCeiling: -1 },
  { label: 'Film dialogue (-27 LUFS)', target: -27, peakCeiling: -2 },
  { label: 'Custom' },
];

/** The parameter values of a standard. */
function valuesOfStandard(standard: number) {
  // The index must lie within the table, or the destructuring throws. The Custom row has neither
  // number, so index 5 gives undefined for both.
  const { target, peakCeiling } = loudnessStandards[standard];
  // For example, index 1 gives standard 1, target -24 and peakCeiling -2.
  return { standard, target, peakCeiling };
}

export const loudnessMeter = defineEffect({
  id: 'loudnessMeter',
  name: 'Loudness Meter',
  group: 'Special',
  kind: 94,
  params: [
    numberParam('target', 'Target Loudness', -40, -5, -23, 'LUFS', { step: 0.5 }),
    numberParam('peakCeiling', 'True Peak Ceiling', -12, 0, -1, 'dBTP', { step: 0.1 }),
    choiceParam('scale', 'Meter Scale', ['+9 LU (EBU)', '+18 LU (EBU)']),
    choiceParam(
      'standard',
      'Loudness Standard',
      loudnessStandards.map(({ label }) => label),
    ),
    choiceParam('units', 'Loudness Units', ['LUFS (absolute)', 'LU (relative to the target)']),
  ],
  presets: [
    { name: 'Broadcast (EBU R128)', values: valuesOfStandard(0) },
    { name: 'Broadcast (ATSC A/85)', values: valuesOfStandard(1) },
    { name: 'Podcast', values: valuesOfStandard(3) },
    { name: 'Music Streaming', values: { ...valuesOfStandard(2), scale: 1 } },
    { name: 'Film Dialogue', values: { ...valuesOfStandard(4), scale: 1 } },
  ],
  readout: true,
  measureOnly: true,
});
