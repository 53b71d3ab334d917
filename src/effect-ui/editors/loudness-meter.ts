import { failureText } from '../../core/failure-text';
import { buildButton } from '../../core/ui/button';
import { createTabs } from '../../core/ui/controls/tabs';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createPlot } from '../../core/ui/plot/plot';
import { announce } from '../../core/ui/toast';
import { loudnessMeter, loudnessStandards } from '../../effects/catalogue/loudness-meter';
import { measureLoudness } from '../../engine/analysis/measure-loudness';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { paramControls } from '../form/bound-controls';
import { createLoudnessBar, createLoudnessRuler } from './loudness-bar';
import { drawLoudnessHistory, LoudnessHistory } from './loudness-history';
import './loudness-meter.css';
import {
  findLoudnessStandard,
  formatLoudnessTick,
  formatLoudnessValue,
  formatMeasuredTime,
  formatMeterValue,
  type LoudnessReadout,
  type LoudnessValues,
  loudnessScaleRange,
  loudnessUnitLabel,
  parseLoudnessReadout,
} from './loudness-readout';

/** The time after the last readout until playback counts as stopped. */
const meterStopDelayMs = 700;
const inputMeterFloorDb = -60;

const bars = [
  { key: 'shortTerm', label: 'Short-Term' },
  { key: 'integrated', label: 'Integrated' },
  { key: 'momentary', label: 'Momentary' },
] as const;

/** A live loudness meter with the target of a standard. */
export const createLoudnessMeterView = defineEffectEditor(loudnessMeter, { hides: true }, (context) => {
  syncStandardAndTarget(context);
  return createTabs(
    [
      { label: 'Levels', content: createLevels(context) },
      { label: 'Settings', content: createSettings(context) },
    ],
    { label: 'Loudness Meter' },
  );
});

function createLevels(context: EffectDialogContext<LoudnessValues>): HTMLElement {
  const { app } = context;
  const history = new LoudnessHistory();
  let last: LoudnessReadout | null = null;

  const shortTerm = createFigure('Short-Term');
  const integrated = createFigure('Integrated');
  const range = createFigure('Loudness Range');
  const truePeak = createFigure('True Peak');
  const input = createLoudnessBar('Input', { target: false });
  input.setRuler(createLoudnessRuler(inputMeterFloorDb, 0, 3, String));
  const levels = bars.map(({ key, label }) => ({ key, bar: createLoudnessBar(label) }));
  const maxMomentary = createStatistic('Max Momentary');
  const maxShortTerm = createStatistic('Max Short-Term');
  const measured = createStatistic('Measured');
  const hint = buildElement('p.note');
  const plot = createPlot('loudness-history', 'Loudness history', (drawing, width, height) =>
    drawLoudnessHistory(drawing, width, height, history.points, context.values),
  );

  let shownRulers = '';
  const showRulers = () => {
    const { values } = context;
    const [low, high] = loudnessScaleRange(values);
    const key = `${low} ${high} ${values.units}`;
    if (key === shownRulers) return;
    shownRulers = key;
    const step = high - low > 30 ? 6 : 3;
    for (const { bar } of levels) {
      bar.setRuler(createLoudnessRuler(low, high, step, (tick) => formatLoudnessTick(tick, values)));
    }
  };
  const showInput = () => {
    const level = last?.inputDb ?? Number.NEGATIVE_INFINITY;
    input.show({
      fill: 1 - level / inputMeterFloorDb,
      over: level > context.values.peakCeiling,
      value: formatMeterValue(level),
      unit: 'dBTP',
    });
  };
  const show = () => {
    const { values } = context;
    const target = values.target;
    const [low, high] = loudnessScaleRange(values);
    const positionOf = (level: number) => (level - low) / (high - low);
    const unit = loudnessUnitLabel(values);
    const loudness = (level: number) => formatLoudnessValue(level, values);
    const orNone = (level = Number.NaN) => (Number.isFinite(level) ? loudness(level) : '--');

    showRulers();
    showInput();
    for (const { key, bar } of levels) {
      const level = last?.[key] ?? Number.NEGATIVE_INFINITY;
      bar.show({
        fill: positionOf(level),
        over: Number.isFinite(level) && level > target + 1,
        value: loudness(level),
        unit,
        target: positionOf(target),
      });
    }
    shortTerm.show(orNone(last?.shortTerm), unit);
    integrated.show(orNone(last?.integrated), unit);
    range.show(last && last.seconds > 0 ? formatMeterValue(last.range) : '--', 'LU');
    const peak = last?.truePeakDb ?? Number.NEGATIVE_INFINITY;
    truePeak.show(formatMeterValue(peak), 'dBTP', peak > values.peakCeiling);
    maxMomentary.show(last && `${loudness(last.maxMomentary)} ${unit}`);
    maxShortTerm.show(last && `${loudness(last.maxShortTerm)} ${unit}`);
    measured.show(last && formatMeasuredTime(last.seconds));
    hint.textContent = last
      ? `Measuring since playback started. Integrated loudness is ${describeDistance(last.integrated, target)}.`
      : 'Play audio through the effect (Preview, the Effects Rack or a track) to measure it. Measurement restarts when playback starts.';
    plot.redraw();
  };

  let stopTimer: ReturnType<typeof setTimeout>;
  context.onReadout((readout) => {
    const parsed = parseLoudnessReadout(readout);
    if (!parsed) return;
    last = parsed;
    history.add(parsed);
    clearTimeout(stopTimer);
    stopTimer = setTimeout(() => {
      hint.textContent = 'Stopped. Start playback to measure again.';
      if (last) last = { ...last, inputDb: Number.NEGATIVE_INFINITY };
      showInput();
    }, meterStopDelayMs);
    show();
  });
  context.onClose(() => clearTimeout(stopTimer));
  context.subscribe(show);
  show();

  const reset = buildIconButton('rotate-ccw', 'Reset the measurement', {
    title: 'Start the measurement over (while playing, from the playhead)',
    onclick: () => {
      last = null;
      history.clear();
      clearTimeout(stopTimer);
      // A seek resets all effects, including the meter. It is skipped while recording a session, since the take would
      // no longer be in sync.
      if (app.engine.playing && !app.transport.recordedSession) app.engine.seek(app.engine.position);
      show();
      announce('Loudness measurement reset');
    },
  });
  return buildElement(
    'div.loudness-levels',
    { translate: 'no' },
    buildElement('div.figures', shortTerm.el, integrated.el, range.el, truePeak.el, reset),
    buildElement(
      'div.bars',
      [input, ...levels.map(({ bar }) => bar)].map(({ el }) => el),
    ),
    buildElement('div.statistics', maxMomentary.el, maxShortTerm.el, measured.el),
    plot.el,
    hint,
    createSelectionMeasurement(context),
  );
}

function describeDistance(integrated: number, target: number): string {
  if (!Number.isFinite(integrated)) return 'not available yet';
  const distance = formatMeterValue(Math.abs(integrated - target));
  return `${distance} LU ${integrated > target ? 'above' : 'below'} the target`;
}

/** Creates a large numeric value with a label. */
function createFigure(label: string) {
  const value = buildElement('span.value');
  const unit = buildElement('span.unit');
  const el = buildElement('div.figure', buildElement('span.name', label), value, unit);
  return {
    el,
    show(text: string, unitText: string, over = false) {
      value.textContent = text;
      unit.textContent = unitText;
      el.dataset.state = over ? 'over' : '';
    },
  };
}

function createStatistic(label: string) {
  const value = buildElement('span.value');
  return {
    el: buildElement('span.statistic', `${label}: `, value),
    show(text: string | null) {
      value.textContent = text ?? '-';
    },
  };
}

/** Creates a button that measures the selection offline. */
function createSelectionMeasurement({ doc }: EffectDialogContext): HTMLElement {
  const status = buildElement('span.note', { role: 'status' });
  const measure = async () => {
    const [start, end] = doc!.editRange();
    if (end <= start) return;
    const { sampleRate, hasSelection } = doc!;
    const channels = doc!.state.channels.map((channel) => channel.slice(start, end));
    button.disabled = true;
    status.textContent = 'Measuring...';
    try {
      const { integrated, range, truePeakDb } = await measureLoudness({ sampleRate, channels });
      const [loudness, spread, peak] = [integrated, range, truePeakDb].map((value) =>
        formatMeterValue(value),
      );
      status.textContent = `${hasSelection ? 'Selection' : 'File'}: ${loudness} LUFS integrated, ${spread} LU range, ${peak} dBTP true peak.`;
    } catch (error) {
      status.textContent = `Could not measure: ${failureText(error)}`;
    } finally {
      button.disabled = false;
    }
  };
  const button = buildButton('Measure Selection', measure, { disabled: !doc });
  return buildElement('div.fx-bar.measure-selection', button, status);
}

function createSettings(context: EffectDialogContext<LoudnessValues>): HTMLElement {
  return buildElement(
    'div.fx-column',
    paramControls(context, ['standard', 'target', 'peakCeiling', 'units', 'scale'], {
      labels: { standard: 'Standard', target: 'Target', units: 'Units', scale: 'Bar Scale' },
    }),
    buildElement(
      'p.note',
      'Loudness is measured to ITU-R BS.1770-4 with gating; the standard only sets the target and the true peak ceiling the readings are compared with.',
    ),
  );
}

/** Keeps the standard consistent with target and ceiling: changing one sets the other. */
function syncStandardAndTarget(context: EffectDialogContext<LoudnessValues>): void {
  let previous = context.values;
  let isSyncing = false;
  context.subscribe((values) => {
    if (isSyncing) return;
    isSyncing = true;
    const { target, peakCeiling } = loudnessStandards[values.standard];
    if (values.standard === previous.standard) {
      const moved = values.target !== previous.target || values.peakCeiling !== previous.peakCeiling;
      if (moved) context.set('standard', findLoudnessStandard(values));
    } else if (target !== undefined) {
      context.set('target', target);
      context.set('peakCeiling', peakCeiling);
    }
    previous = context.values;
    isSyncing = false;
  });
}
