import { clamp, roundTo } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { drawUnityLine } from '../../core/ui/plot/plot';
import type { TransferPoint } from '../../effects/params';
import type { EffectEditorFactory } from '../editor';
import { paramOf } from '../form/bound-controls';
import { createBoundCurve } from './bound-curve';
import './graphs.css';

/** The time after the last readout until the level disappears. */
const levelTimeoutMs = 600;

/** Defines an editor for a transfer curve. During playback, a dot shows the current level. */
export function transferCurveEditor({ id = 'curve' } = {}): EffectEditorFactory {
  return (context) => {
    const { min: low = -100, max: high = 0 } = paramOf(context, id, 'transfer');
    const positionOf = (level: number) => (level - low) / (high - low);
    const levelAt = (position: number) => low + position * (high - low);
    const ticks = Array.from({ length: Math.ceil((high - low) / 20) - 1 }, (_, i) => low + 20 * (i + 1));

    /** The last readout of the effect. Null: nothing is playing. */
    let reading: { level: number; gain: number } | null = null;

    const curve = createBoundCurve(context, {
      axesKey: () => '',
      axes: () => ({
        param: { label: 'Transfer curve', min: low, max: high, step: 0.1, unit: 'dB' },
        className: 'transfer-curve',
        xLabel: (t) => `${levelAt(t).toFixed(1)} dB`,
        xTicks: ticks.map(positionOf),
        xTickLabels: ticks.map(String),
        yTicks: ticks,
        pointText: ({ t, v }) => `Input ${levelAt(t).toFixed(1)} dB, output ${v.toFixed(1)} dB`,
        underlay: (drawing, width, _, yOf) => drawUnityLine(drawing, width, yOf(low), yOf(high)),
        overlay(drawing, width, _, yOf) {
          if (!reading) return;
          const out = clamp(reading.level + reading.gain, low, high);
          drawing.beginPath();
          drawing.arc(positionOf(reading.level) * width, yOf(out), 4.5, 0, 2 * Math.PI);
          drawing.fillStyle = readCssVar('--hot');
          drawing.strokeStyle = readCssVar('--bg-editor');
          drawing.lineWidth = 1.5;
          drawing.fill();
          drawing.stroke();
        },
      }),
      points: (values) => values[id] as readonly TransferPoint[],
      toGraph: ({ x, y }) => ({ t: positionOf(x), v: y }),
      fromGraph: ({ t, v }) => ({ x: roundTo(levelAt(t), 1), y: roundTo(v, 1) }),
      write: (points) => context.set(id, points),
    });
    const status = buildElement('p.graph-status');

    const showLevel = () => {
      status.translate = !reading;
      status.textContent = reading
        ? `Level ${reading.level.toFixed(1)} dB, gain ${reading.gain > 0 ? '+' : ''}${reading.gain.toFixed(1)} dB`
        : 'Play audio through the effect to see its level on the curve.';
      curve.refresh();
    };
    let levelTimeout: ReturnType<typeof setTimeout>;
    context.onReadout((readout) => {
      if (readout.length < 2 || !Number.isFinite(readout[0])) return;
      reading = { level: clamp(readout[0], low, high), gain: readout[1] };
      clearTimeout(levelTimeout);
      levelTimeout = setTimeout(() => {
        reading = null;
        showLevel();
      }, levelTimeoutMs);
      showLevel();
    });
    context.onClose(() => clearTimeout(levelTimeout));
    showLevel();
    return buildElement('div.transfer-curve-editor', curve.el, status);
  };
}
