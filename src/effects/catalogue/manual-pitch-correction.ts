/*
 * Defines an effect that changes pitch along an envelope in cents, while correctPitch does the
 * processing. The envelope runs from position 0 to position 1, and its default is flat at 0 ct.
 */
import { defineEffect } from '../definition';
import { resamplePoints } from '../envelope-points';
import { boolParam, choiceParam, envelope, envelopeParam } from '../params';
import { correctPitch } from '../processes/time-pitch';

/**
 * The values of the envelope are cents, so a semitone is 100 and a quarter tone 50. Two points at
 * the same height shift the pitch evenly from start to end.
 */
export const manualPitchCorrection = defineEffect({
  id: 'manualPitchCorrection',
  name: 'Manual Pitch Correction',
  group: 'Time and Pitch',
  about: 'Moves the pitch along a drawn curve and leaves the timing as it is.',
  kind: null,
  params: [
    envelopeParam('envelope', 'Pitch', -1200, 1200, envelope([0, 0], [1, 0]), 'ct', { step: 1 }),
    choiceParam('precision', 'Precision', ['Low', 'Medium', 'High'], 1),
    boolParam('formants', 'Preserve Formants', true),
    boolParam('lockChannels', 'Lock Stereo Channels', true),
    boolParam('spline', 'Spline Curves'),
  ],
  presets: [
    { name: 'No Change', values: {} },
    { name: 'Glide Up a Semitone', values: { envelope: envelope([0, 0], [1, 100]) } },
    { name: 'Glide Down a Semitone', values: { envelope: envelope([0, 0], [1, -100]) } },
    { name: 'Raise a Quarter Tone', values: { envelope: envelope([0, 50], [1, 50]) } },
    { name: 'Lower a Quarter Tone', values: { envelope: envelope([0, -50], [1, -50]) } },
  ],
  // Smoothing follows the spline switch, so the resampled curve has the same shape as the setting
  // asks for.
  exactCurve: ({ envelope, spline }, count) => resamplePoints(envelope, count, { smooth: spline }),
  run: correctPitch,
});
