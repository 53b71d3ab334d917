import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import type { PanelInstance } from '../../core/dock/panel';
import { buildButton } from '../../core/ui/button';
import { readCssVar } from '../../core/ui/colors';
import { createSelect } from '../../core/ui/controls/select';
import { debounce } from '../../core/ui/debounce';
import { buildElement } from '../../core/ui/element';
import { frequencyScale } from '../../core/ui/plot/frequency-scale';
import { createPlot } from '../../core/ui/plot/plot';
import { buildLegend, type LegendEntry } from '../legend';
import { followPointer, plotArea } from '../plot-frame';
import { createTapClient } from '../tap';
import { HoldSlots } from './hold-slots';
import { LiveSpectrum } from './live-spectrum';
import '../analysis-panel.css';
import './panel.css';
import { SpectrumPicture, type Trace } from './picture';
import {
  analysisChannels,
  analysisDisplayModes,
  analysisFftSizes,
  analysisWindows,
  type FrequencyAnalysisSettings,
  readFrequencySettings,
} from './settings';
import {
  describeFrequency,
  describePeak,
  type Spectrum,
  type SpectrumSeries,
  seriesNames,
  spectrumSeries,
} from './spectrum';
import { measureSpectrum, type ScanRange } from './stored-spectrum';

/** How often the text under the graph changes while it plays, in ms: numbers that flicker cannot be read. */
const readingGap = 250;

/** The spectrum of what plays or, while nothing does, of the selection, the whole file or the place of the cursor. */
export function createFrequencyPanel(app: App): PanelInstance & { scan(): void } {
  const { engine, prefs } = app;
  const live = new LiveSpectrum();
  let settings = readFrequencySettings(prefs);
  let stored: Spectrum | null = null;
  let scanned: ScanRange | null = null;
  let shown = false;
  let cursor: number | null = null;
  let latestMeasurement = 0;
  let lastReading = 0;

  const plot = createPlot('frequency-plot', 'Frequency spectrum', draw);
  plot.el.setAttribute('role', 'img');
  plot.el.tabIndex = 0;
  const readout = buildElement('output.reading');
  const legend = buildLegend();

  const holds = new HoldSlots(traces, update);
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
    change({ advanced: !settings.advanced });
    // Low panels would show them out of sight.
    advanced.scrollIntoView({ block: 'nearest' });
  });
  const scale = createSelect({
    label: 'Frequency scale',
    value: settings.log ? 'log' : 'lin',
    options: [
      { value: 'log', label: 'Logarithmic' },
      { value: 'lin', label: 'Linear' },
    ],
    onChange: (value) => change({ log: value === 'log' }),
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

  /** A choice list for one setting. */
  function buildChoice(
    text: string,
    setting: 'fft' | 'window' | 'display' | 'channel',
    choices: readonly (readonly [value: string | number, label: string])[],
    label?: string,
  ): HTMLElement {
    const select = createSelect({
      label,
      value: settings[setting],
      options: choices.map(([value, name]) => ({ value, label: name })),
      onChange: (value) =>
        change({ [setting]: typeof settings[setting] === 'number' ? Number(value) : value }),
    });
    return buildElement('label.field', buildElement('span.unit', text), select);
  }

  function change(changed: Partial<FrequencyAnalysisSettings>): void {
    prefs.set('frequencyAnalysis', { ...readFrequencySettings(prefs), ...changed });
    settings = readFrequencySettings(prefs);
    update();
    measureSoon();
  }

  /** Brings the controls up to date, and the picture. */
  function update(): void {
    scanButton.disabled = !activeAudioDocument(app)?.length;
    advancedButton.ariaExpanded = String(settings.advanced);
    advanced.hidden = !settings.advanced;
    lastReading = 0;
    plot.redraw();
  }

  function current(): Spectrum | null {
    return (engine.playing && live.current) || stored;
  }

  /** The current spectrum as the picture shows it, a trace a channel. */
  function traces(): Trace[] {
    const spectrum = current();
    if (!spectrum) return [];
    const { rate, fft } = spectrum;
    return spectrumSeries(spectrum, settings.channel).map(({ levels }) => ({ levels, rate, fft }));
  }

  function scanRange(): void {
    const document = activeAudioDocument(app);
    if (!document) return;
    const [start, end] = document.editRange();
    scanned = { document, start, end };
    // A low panel may show no more of it than its controls.
    plot.el.scrollIntoView({ block: 'nearest' });
    void measure();
  }

  async function measure(): Promise<void> {
    const measurement = ++latestMeasurement;
    if (!shown || engine.playing) return;
    const document = activeAudioDocument(app);
    if (!document?.length) {
      stored = null;
      update();
      return;
    }
    try {
      const spectrum = await measureSpectrum(document, scanned, settings);
      if (measurement !== latestMeasurement) return;
      stored = spectrum;
      update();
    } catch (error) {
      if (!isCancellation(error)) console.error('[frequency]', error);
    }
  }
  const measureSoon = debounce(measure, 150);

  function draw(context: CanvasRenderingContext2D, width: number, height: number): void {
    const spectrum = current();
    const series = spectrum ? spectrumSeries(spectrum, settings.channel) : [];
    const area = plotArea(width, height);
    const rate = spectrum?.rate ?? activeAudioDocument(app)?.sampleRate ?? 48_000;
    const axis = frequencyScale({ log: settings.log, lo: 0, hi: rate / 2 });
    const picture = new SpectrumPicture(context, area, axis);
    picture.drawFrame();
    for (const { color, traces } of holds.held) {
      for (const trace of traces) picture.drawTrace(trace, { color, display: 'lines', dash: [4, 3] });
    }
    // Left lies on top.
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
    const isOver = cursor !== null && cursor >= area.left && cursor <= area.right;
    if (isOver) picture.drawCursor(cursor!);
    const frequency = isOver ? axis.toHz((cursor! - area.left) / (area.right - area.left)) : null;
    showReading(spectrum, series, frequency);
    showLegend(series);
  }

  function showReading(
    spectrum: Spectrum | null,
    series: readonly SpectrumSeries[],
    frequency: number | null,
  ): void {
    const now = performance.now();
    if (engine.playing && now - lastReading < readingGap) return;
    lastReading = now;
    const nothing = app.active
      ? 'Play, or select audio, to see its spectrum.'
      : 'Open a file to analyze its spectrum.';
    const peak = spectrum ? describePeak(spectrum, series) : nothing;
    const text = spectrum && frequency !== null ? describeFrequency(frequency, spectrum, series) : peak;
    // Screen readers would talk on and on over what plays.
    readout.ariaLive = engine.playing ? 'off' : 'polite';
    if (readout.textContent !== text) readout.textContent = text;
    plot.el.ariaLabel = `Frequency spectrum. ${peak}`;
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

  followPointer(plot.el, moveCursor);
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

  const tap = createTapClient(app, (heard) => {
    live.take(heard, settings.fft, settings.window);
    plot.redraw();
  });
  app.on('active', () => {
    scanned = null;
    update();
    measureSoon();
  });
  app.on('doc-change', (document, { kind }) => {
    if (document !== app.active || kind === 'view') return;
    if (kind === 'selection' || kind === 'edit' || kind === 'history') scanned = null;
    scanButton.disabled = !activeAudioDocument(app)?.length;
    measureSoon();
  });
  app.on('transport', (state) => {
    if (state === 'stopped') {
      live.current = null;
      measureSoon();
    }
    plot.redraw();
  });
  update();

  return {
    el,
    show() {
      // The dock says so at every change of its layout.
      if (shown) return;
      shown = true;
      tap.start();
      measureSoon();
    },
    hide() {
      shown = false;
      tap.stop();
    },
    focus: () => plot.el.focus(),
    scan: measureSoon,
  };
}

function seriesColor(name: SpectrumSeries['name']): string {
  return readCssVar(name === 'R' ? '--accent-strong' : '--wave');
}
