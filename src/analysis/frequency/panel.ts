import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { buildButton } from '../../core/ui/button';
import { readCssVar } from '../../core/ui/colors';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement, setText } from '../../core/ui/element';
import { frequencyScale } from '../../core/ui/plot/frequency-scale';
import { createPlot } from '../../core/ui/plot/plot';
import { buildLegend, type LegendEntry } from '../legend';
import { plotArea, trackHover } from '../plot-frame';
import { CurrentSpectrum } from './current-spectrum';
import { HoldSlots } from './hold-slots';
import '../analysis-panel.css';
import './panel.css';
import { SpectrumPicture, type Trace } from './picture';
import { analysisChannels, analysisDisplayModes, analysisFftSizes, analysisWindows } from './settings';
import { describeFrequency, describePeak, type Spectrum, type SpectrumSeries, seriesNames } from './spectrum';

/** The minimum time between updates of the readout during playback, in ms: faster ones would be unreadable. */
const readoutIntervalMs = 250;

type ChosenSetting = 'fft' | 'window' | 'display' | 'channel';

/**
 * Shows the spectrum of the output during playback, otherwise that of the selection, of the whole file or of the frame
 * around the cursor.
 */
export function createFrequencyPanel(app: App): PanelInstance & { scan(): void } {
  const { engine } = app;
  let cursor: number | null = null;
  let lastReading = 0;

  const plot = createPlot('frequency-plot', 'Frequency spectrum', draw);
  plot.el.setAttribute('role', 'img');
  plot.el.tabIndex = 0;
  const current = new CurrentSpectrum(app, () => plot.redraw());
  const readout = buildElement('output.reading');
  const legend = buildLegend();

  const holds = new HoldSlots(currentTraces, update);
  const choices = new Map<ChosenSetting, HTMLSelectElement>();
  const scanButton = buildButton('Scan', scanRange, {
    title: 'Average the spectrum of the selection, or of the whole file',
  });
  const advanced = buildElement(
    'div.advanced',
    buildChoice(
      'FFT Size:',
      'fft',
      analysisFftSizes.map((size) => [size, String(size)]),
    ),
    buildChoice(
      'Window:',
      'window',
      analysisWindows.map((name, window) => [window, name]),
    ),
  );
  const advancedButton = buildButton('Advanced', () => {
    current.change({ advanced: !current.settings.advanced });
    // In a small panel, the advanced settings would be out of sight.
    advanced.scrollIntoView({ block: 'nearest' });
  });
  const scale = createSelect({
    label: 'Frequency scale',
    options: [
      { value: 'log', label: 'Logarithmic' },
      { value: 'lin', label: 'Linear' },
    ],
    onChange: (value) => current.change({ log: value === 'log' }),
  });
  const el = buildElement(
    'div.analysis-panel.frequency-panel',
    buildElement(
      'div.toolbar',
      buildElement('label.field', buildElement('span.unit', 'Scale:'), scale),
      buildElement('div.spacer'),
      holds.el,
    ),
    plot.el,
    buildElement('div.plot-foot', readout, legend.el),
    buildElement(
      'div.toolbar',
      buildChoice('Display:', 'display', Object.entries(analysisDisplayModes), 'Display'),
      buildChoice('Channel:', 'channel', Object.entries(analysisChannels), 'Channels'),
      buildElement('div.spacer'),
      scanButton,
      advancedButton,
      advanced,
    ),
  );

  /** A labelled select for a setting. */
  function buildChoice(
    text: string,
    setting: ChosenSetting,
    options: readonly (readonly [value: string | number, label: string])[],
    label?: string,
  ): HTMLElement {
    const isNumber = typeof current.settings[setting] === 'number';
    const select = createSelect({
      label,
      options: options.map(([value, name]) => ({ value, label: name })),
      onChange: (value) => current.change({ [setting]: isNumber ? Number(value) : value }),
    });
    choices.set(setting, select);
    return buildElement('label.field', buildElement('span.unit', text), select);
  }

  /** Updates the controls, and redraws the graph. */
  function update(): void {
    const { settings } = current;
    const { advanced: isAdvanced } = settings;
    scale.value = settings.log ? 'log' : 'lin';
    for (const [setting, select] of choices) select.value = String(settings[setting]);
    scanButton.disabled = !activeAudioDocument(app)?.length;
    advancedButton.ariaExpanded = String(isAdvanced);
    advanced.hidden = !isAdvanced;
    lastReading = 0;
    plot.redraw();
  }

  /** The current spectrum as traces, one for each shown channel. */
  function currentTraces(): Trace[] {
    const { spectrum, series } = current;
    return series.map(({ levels }) => ({ levels, rate: spectrum!.rate, fft: spectrum!.fft }));
  }

  function scanRange(): void {
    // If the panel is small, the graph may be scrolled out of view.
    plot.el.scrollIntoView({ block: 'nearest' });
    current.scan();
  }

  function draw(context: CanvasRenderingContext2D, width: number, height: number): void {
    const { spectrum, series, settings } = current;
    const area = plotArea(width, height);
    const rate = spectrum?.rate ?? activeAudioDocument(app)?.sampleRate ?? 48_000;
    const axis = frequencyScale({ log: settings.log, lo: 0, hi: rate / 2 });
    const picture = new SpectrumPicture(context, area, axis);
    picture.drawFrame();
    for (const { color, traces } of holds.held) {
      for (const trace of traces) picture.drawTrace(trace, { color, display: 'lines', dash: [4, 3] });
    }
    // The left channel is drawn on top.
    for (const { name, levels } of series.toReversed()) {
      picture.drawTrace(
        { ...spectrum!, levels },
        {
          color: seriesColor(name),
          display: settings.display,
          opacity: name === 'R' && series.length > 1 ? 0.45 : 0.85,
        },
      );
    }
    const isCursorInside = cursor !== null && cursor >= area.left && cursor <= area.right;
    if (isCursorInside) picture.drawCursor(cursor!);
    const frequency = isCursorInside ? axis.toHz((cursor! - area.left) / (area.right - area.left)) : null;
    showReading(spectrum, series, frequency);
    showLegend(series);
  }

  function showReading(
    spectrum: Spectrum | null,
    series: readonly SpectrumSeries[],
    frequency: number | null,
  ): void {
    const now = performance.now();
    if (engine.playing && now - lastReading < readoutIntervalMs) return;
    lastReading = now;
    const hint = app.active
      ? 'Play, or select audio, to see its spectrum.'
      : 'Open a file to analyze its spectrum.';
    const peak = spectrum ? describePeak(spectrum, series) : hint;
    const text = spectrum && frequency !== null ? describeFrequency(frequency, spectrum, series) : peak;
    // Otherwise screen readers would talk over the playback.
    readout.ariaLive = engine.playing ? 'off' : 'polite';
    readout.translate = !spectrum;
    setText(readout, text);
    plot.el.ariaLabel = engine.playing ? 'Frequency spectrum' : `Frequency spectrum. ${peak}`;
  }

  function showLegend(series: readonly SpectrumSeries[]): void {
    const entries: LegendEntry[] = series.map(({ name }) => ({
      label: seriesNames[name],
      color: seriesColor(name),
    }));
    for (const { label, color } of holds.held) entries.push({ label, color, dashed: true });
    legend.show(entries);
  }

  function moveCursor(x: number | null): void {
    cursor = x;
    lastReading = 0;
    plot.redraw();
  }

  trackHover(plot.el, moveCursor);
  plot.el.addEventListener('keydown', (event) => {
    const { left, right } = plotArea(plot.el.clientWidth, plot.el.clientHeight);
    const step = { ArrowLeft: -4, ArrowRight: 4 }[event.key];
    if (step) {
      const from = cursor ?? (left + right) / 2;
      moveCursor(Math.min(right, Math.max(left, from + (event.shiftKey ? 5 * step : step))));
    } else if (event.key === 'Escape') moveCursor(null);
    else return;
    event.preventDefault();
    event.stopPropagation();
  });

  app.on('active', update);
  app.on('prefs', (key) => {
    if (key === 'frequencyAnalysis') update();
  });
  app.on('doc-change', (document) => {
    if (document === app.active) scanButton.disabled = !activeAudioDocument(app)?.length;
  });
  update();

  return {
    el,
    show: () => current.start(),
    hide: () => current.stop(),
    focus: () => plot.el.focus(),
    scan: current.scheduleMeasurement,
  };
}

function seriesColor(name: SpectrumSeries['name']): string {
  return readCssVar(name === 'R' ? '--accent-strong' : '--wave');
}
