/*
 * Declares an effect that bends pitch and speed together, with bendPitch doing the work. Because
 * the two are tied, the curve also decides how long the result is: 12 semitones up is double
 * speed, and 24 down is a quarter.
 */
import { defineEffect } from '../definition';
import { resamplePoints } from '../envelope-points';
import { boolParam, choiceParam, envelope, envelopeParam, numberParam } from '../params';
import { bendPoints } from '../pitch';
import { bendPitch } from '../processes/time-pitch';

/**
 * The envelope is in semitones, and range sets the height of its graph. Presets that leave the
 * default range of 2 set both: Tape Stop falls to -24 and so sets range to 24, while Rise a Whole
 * Tone fits as it is.
 */
export const pitchBender = defineEffect({
  id: 'pitchBender',
  name: 'Pitch Bender',
  group: 'Time and Pitch',
  about:
    'Bends pitch and speed together along a drawn curve, as a hand on a tape does. The length follows the curve.',
  kind: null,
  params: [
    envelopeParam('envelope', 'Pitch', -48, 48, envelope([0, 0], [1, 0]), 'st'),
    numberParam('range', 'Range', 1, 48, 2, 'st', {
      step: 1,
      description: 'Vertical range of the pitch graph',
    }),
    choiceParam('rangeMode', 'Range In', ['Semitones', 'Tempo']),
    numberParam('bpmRange', 'Tempo Range', 1, 200, 40, 'BPM', { step: 1 }),
    numberParam('tempo', 'At a Tempo Of', 20, 300, 90, 'BPM', { step: 1 }),
    boolParam('spline', 'Spline Curves'),
    choiceParam('quality', 'Quality', ['Low', 'Medium', 'High', 'Very High', 'Near Perfect', 'Perfect'], 4, {
      control: 'select',
    }),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Flat', values: {} },
    { name: 'Rise a Whole Tone', values: { envelope: envelope([0, 0], [1, 2]) } },
    { name: 'Rise an Octave', values: { envelope: envelope([0, 0], [1, 12]), range: 12 } },
    { name: 'Fall an Octave', values: { envelope: envelope([0, 0], [1, -12]), range: 12 } },
    { name: 'Tape Stop', values: { envelope: envelope([0, 0], [0.6, -1], [1, -24]), range: 24 } },
    { name: 'Tape Start', values: { envelope: envelope([0, -24], [0.4, -1], [1, 0]), range: 24 } },
    { name: 'Warble', values: { envelope: envelope([0, 0], [0.25, 0.5], [0.5, -0.5], [0.75, 0.5], [1, 0]) } },
  ],
  // The points go through bendPoints before the resampling, and it gets the full set of values and
  // not just the envelope.
  exactCurve: (values, count) => resamplePoints(bendPoints(values), count, { smooth: values.spline }),
  run: bendPitch,
});
