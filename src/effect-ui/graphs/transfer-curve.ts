import { roundTo } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { drawUnityLine } from '../../core/ui/plot/plot';
import type { EffectValues, EnvelopePoint, ParamId, TransferPoint } from '../../effects/params';
import { type EffectEditorFactory, holdValues } from '../editor';
import { createEnvelopeEditor } from './envelope-editor';
import { heardCurve } from './heard-curve';
import './graphs.css';

/** How long the level stays on the curve once nothing is heard any more. */
const levelMs = 600;

/** What comes out for each level that goes in, drawn by points. While the effect plays, a dot shows its level. */
export function transferCurveEditor<Values = EffectValues>(id: ParamId<Values>): EffectEditorFactory {
  return (context) => {
    const param = context.def.params.find((each) => each.id === id);
    const { min: low = -100, max: high = 0 } = param?.type === 'transfer' ? param : {};
    const span = high - low;
    const toTransfer = ({ t, v }: EnvelopePoint): TransferPoint => ({ x: low + t * span, y: v });
    const toEnvelope = ({ x, y }: TransferPoint): EnvelopePoint => ({ t: (x - low) / span, v: y });
    const current = () => context.values[id] as readonly TransferPoint[];
    const ticks = Array.from({ length: Math.ceil(span / 20) - 1 }, (_, i) => low + 20 * (i + 1));

    /** What the effect last told of the sound that it hears. */
    let heard: { level: number; gain: number } | null = null;
    /** The points that this editor wrote last. It does not load them again. */
    let written = JSON.stringify(current());

    const curve = createEnvelopeEditor({
      param: { label: 'Transfer curve', min: low, max: high, step: 0.1, unit: 'dB' },
      value: current().map(toEnvelope),
      onChange(points) {
        const rounded = points.map(toTransfer).map(({ x, y }) => ({ x: roundTo(x, 1), y: roundTo(y, 1) }));
        written = JSON.stringify(rounded);
        context.set(id, rounded);
      },
      hold: () => holdValues(context),
      className: 'transfer-curve',
      xLabel: (t) => `${(low + t * span).toFixed(1)} dB`,
      xTicks: ticks.map((tick) => (tick - low) / span),
      xTickLabels: ticks.map(String),
      yTicks: ticks,
      pointText({ t, v }) {
        return `Input ${(low + t * span).toFixed(1)} dB, output ${v.toFixed(1)} dB`;
      },
      render: heardCurve(context),
      underlay: (drawing, width, _height, yOf) => drawUnityLine(drawing, width, yOf(low), yOf(high)),
      overlay(drawing, width, _height, yOf) {
        if (!heard) return;
        const out = Math.min(high, Math.max(low, heard.level + heard.gain));
        drawing.beginPath();
        drawing.arc(((heard.level - low) / span) * width, yOf(out), 4.5, 0, 2 * Math.PI);
        drawing.fillStyle = readCssVar('--hot');
        drawing.strokeStyle = readCssVar('--bg-editor');
        drawing.lineWidth = 1.5;
        drawing.fill();
        drawing.stroke();
      },
    });
    const status = buildElement('p.graph-status');

    const showLevel = () => {
      status.textContent = heard
        ? `Level ${heard.level.toFixed(1)} dB, gain ${heard.gain > 0 ? '+' : ''}${heard.gain.toFixed(1)} dB`
        : 'Play audio through the effect to see its level on the curve.';
      curve.redraw();
    };
    let forget: ReturnType<typeof setTimeout>;
    context.onReadout((readout) => {
      if (readout.length < 2 || !Number.isFinite(readout[0])) return;
      heard = { level: Math.min(high, Math.max(low, readout[0])), gain: readout[1] };
      clearTimeout(forget);
      forget = setTimeout(() => {
        heard = null;
        showLevel();
      }, levelMs);
      showLevel();
    });
    context.onClose(() => clearTimeout(forget));
    context.subscribe(() => {
      const points = current();
      const text = JSON.stringify(points);
      if (text === written) curve.redraw();
      else {
        written = text;
        curve.setPoints(points.map(toEnvelope));
      }
    });
    showLevel();
    return buildElement('div.transfer-curve-editor', curve, status);
  };
}
