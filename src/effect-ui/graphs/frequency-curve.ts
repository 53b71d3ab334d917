import { roundTo } from '../../core/numbers';
import type { CurvePoint, RangePoint } from '../../effects/params';
import {
  createEnvelopeEditor,
  type EnvelopeEditorOptions,
  type PointsEditor,
  type ValueAxis,
} from './envelope-editor';
import { logFrequencyScale } from './graph-scales';

export interface FrequencyCurveOptions {
  /** Default: from -60 to 24. */
  param: ValueAxis;
  value: readonly CurvePoint[];
  onChange(points: readonly CurvePoint[]): void;
  render?: EnvelopeEditorOptions['render'];
}

const scale = logFrequencyScale();
const ticks = [100, 1000, 10_000];

/** Creates an editor for a curve over log frequency, from 20 Hz to 20 kHz. */
export function createFrequencyCurveEditor(options: FrequencyCurveOptions): PointsEditor<CurvePoint> {
  const { param, value, onChange, render } = options;
  const editor = createEnvelopeEditor({
    param: { ...param, min: param.min ?? -60, max: param.max ?? 24 },
    value: value.map(toEnvelope),
    onChange: (points) =>
      onChange(points.map(({ t, v }) => ({ f: roundTo(scale.fromNormalized(t), 1), g: roundTo(v, 1) }))),
    render,
    className: 'frequency-curve',
    xLabel: (t) => frequencyText(scale.fromNormalized(t)),
    xTicks: ticks.map(scale.toNormalized),
    xTickLabels: ['100', '1k', '10k'],
  });
  const { setPoints } = editor;
  return Object.assign(editor as HTMLElement, {
    setPoints: (points: readonly CurvePoint[]) => setPoints(points.map(toEnvelope)),
    redraw: editor.redraw,
  });
}

function toEnvelope({ f, g }: CurvePoint): RangePoint {
  return { t: scale.toNormalized(f), v: g };
}

function frequencyText(frequency: number): string {
  if (frequency < 1000) return `${Math.round(frequency)} Hz`;
  return `${(frequency / 1000).toFixed(frequency < 10_000 ? 2 : 1)} kHz`;
}
