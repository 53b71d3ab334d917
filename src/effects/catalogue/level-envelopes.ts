import { defineEffect, type EffectPreset } from '../definition';
import { choiceParam, envelope, envelopeParam, type RangePoint } from '../params';
import { applyEnvelope, sampleEnvelope } from '../processes/envelope';

interface EnvelopeValues {
  readonly envelope: readonly RangePoint[];
  readonly curve: number;
}

/** Defines an effect that multiplies a range by a drawn envelope, with a gain of at most `max`. */
function levelEnvelope(
  { id, name, about }: { id: string; name: string; about: string },
  max: number,
  points: readonly RangePoint[],
  presets: readonly EffectPreset<EnvelopeValues>[],
) {
  return defineEffect({
    id,
    name,
    group: 'Amplitude and Compression',
    about,
    kind: null,
    params: [
      envelopeParam('envelope', 'Envelope', 0, max, points, '%'),
      choiceParam('curve', 'Curve', ['Linear', 'Spline']),
    ],
    presets,
    exactCurve: ({ envelope, curve }, count) => sampleEnvelope(envelope, count, curve === 1)(0, count),
    run: applyEnvelope,
  });
}

export const fadeEnvelope = levelEnvelope(
  {
    id: 'fadeEnvelope',
    name: 'Fade Envelope',
    about:
      'Fades the selection along a drawn curve, between silence and its full level. Click to add a point, drag to move it, double-click to remove it. Spline smooths the curve.',
  },
  1,
  envelope([0, 0], [1, 1]),
  [
    { name: 'Fade In', values: {} },
    { name: 'Fade Out', values: { envelope: envelope([0, 1], [1, 0]) } },
    { name: 'Smooth Fade In', values: { envelope: envelope([0, 0], [0.5, 0.25], [1, 1]), curve: 1 } },
    { name: 'Smooth Fade Out', values: { envelope: envelope([0, 1], [0.5, 0.25], [1, 0]), curve: 1 } },
    { name: 'Quick Fade In', values: { envelope: envelope([0, 0], [0.1, 1], [1, 1]) } },
    { name: 'Dip and Return', values: { envelope: envelope([0, 1], [0.5, 0], [1, 1]), curve: 1 } },
  ],
);

export const gainEnvelope = levelEnvelope(
  {
    id: 'gainEnvelope',
    name: 'Gain Envelope',
    about:
      'Raises and lowers the level of the selection along a drawn curve, up to four times as loud. Click to add a point, drag to move it, double-click to remove it. Spline smooths the curve.',
  },
  4,
  envelope([0, 1], [1, 1]),
  [
    { name: 'Unity', values: {} },
    { name: 'Swell', values: { envelope: envelope([0, 0.5], [0.7, 1.4], [1, 1]), curve: 1 } },
    {
      name: 'Duck the Middle',
      values: { envelope: envelope([0, 1], [0.3, 1], [0.4, 0.35], [0.6, 0.35], [0.7, 1], [1, 1]) },
    },
    { name: 'Build Up', values: { envelope: envelope([0, 0.5], [1, 2]), curve: 1 } },
    { name: 'Taper Off', values: { envelope: envelope([0, 1], [1, 0.5]), curve: 1 } },
  ],
);
