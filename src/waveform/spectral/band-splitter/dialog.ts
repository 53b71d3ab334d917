import type { AudioDocument } from '../../../audio/audio-document';
import type { App } from '../../../core/app';
import { setPressed } from '../../../core/shell/command-buttons';
import { readCssVar } from '../../../core/ui/colors';
import { createSelect } from '../../../core/ui/controls/select';
import { showDialog } from '../../../core/ui/dialog';
import { buildElement } from '../../../core/ui/element';
import { buildNumberField } from '../../../core/ui/number-field';
import { formatTickHz, linearFrequencyGrid } from '../../../core/ui/plot/frequency-scale';
import { createPlot, drawPlotGrid, drawPlotLabel } from '../../../core/ui/plot/plot';
import { createPlotHandles } from '../../../core/ui/plot/plot-handles';
import { announce } from '../../../core/ui/toast';
import { buildPresetRow } from '../../dialogs/preset-row';
import {
  type BandPreset,
  bandMinFrequency,
  bandRanges,
  builtInBandPresets,
  type Crossovers,
  changeBandCount,
  crossoverError,
  crossoverSlopes,
  findBandPreset,
  fitCrossovers,
  formatBandHz,
  frequencyAxis,
  isFrequencyList,
  moveCrossover,
  readBandPresets,
} from './crossovers';
import './dialog.css';

// biome-ignore format: one line
const bandColors = ['#d9473b', '#e08a2c', '#d8c234', '#7cc243', '#3fae6a', '#3cb9c9', '#4f86e0', '#a35ad8'];
const logGrid = [50, 100, 200, 500, 1000, 2000, 5000, 10_000, 20_000, 50_000, 100_000];
/** The height of the frequency labels below the graph. */
const labelHeight = 18;

/** The values of the dialog. */
interface Choice extends Crossovers {
  readonly scale: 'log' | 'linear';
}

/** Updates a part of the dialog after each change. */
type Updater = (choice: Choice) => void;
type Change = (change: Partial<Choice>) => void;

/** Asks for the bands into which to split a document. Resolves to null if cancelled. */
export async function openBandSplitterDialog(app: App, document: AudioDocument): Promise<Crossovers | null> {
  const { sampleRate: rate, hasSelection, channelCount } = document;
  let choice = lastChoice(app, rate);
  const error = buildElement('div.dialog-error', { role: 'alert' });
  const flow = buildElement('p.note');
  const updaters: Updater[] = [];
  const change: Change = (changes) => {
    choice = { ...choice, ...changes };
    for (const show of updaters) show(choice);
  };
  const add = ({ el, show }: { el: HTMLElement; show: Updater }) => {
    updaters.push(show);
    return el;
  };
  updaters.push(({ crossovers }) => {
    error.textContent = crossoverError(crossovers, rate);
    const source = hasSelection ? 'from the selection' : 'whole file';
    const channels = channelCount === 1 ? 'Mono' : 'L, R';
    flow.textContent = `In: ${channels}  |  Out: ${crossovers.length + 1} new files (${source})`;
  });
  const body = buildElement(
    'div.band-splitter',
    add(buildPresets(app, rate, () => choice, change)),
    add(buildGraph(rate, () => choice, change)),
    add(buildCounts(rate, () => choice, change)),
    add(buildTable(rate, () => choice, change)),
    buildOptions(choice, change),
    buildElement(
      'p.note',
      'Each band becomes a new file. Played together, the bands add back up to the original sound.',
    ),
    error,
    flow,
  );
  change({});
  const accepted = await showDialog({
    title: 'Frequency Band Splitter',
    body,
    wide: true,
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'Split', value: true, primary: true },
    ],
    onSubmit() {
      // Commits a number that is still being typed.
      if (window.document.activeElement instanceof HTMLInputElement) window.document.activeElement.blur();
      return !crossoverError(choice.crossovers, rate);
    },
  });
  if (!accepted) return null;
  app.prefs.set('bandSplitter', choice);
  return choice;
}

function lastChoice(app: App, rate: number): Choice {
  const { crossovers, slope, scale } = app.prefs.get('bandSplitter') as Record<string, unknown>;
  const sorted = isFrequencyList(crossovers) ? crossovers.toSorted((a, b) => a - b) : null;
  return {
    crossovers: sorted && !crossoverError(sorted, rate) ? sorted : builtInBandPresets[0].crossovers,
    slope: slope === 48 ? 48 : 24,
    scale: scale === 'linear' ? 'linear' : 'log',
  };
}

function buildPresets({ prefs }: App, rate: number, current: () => Choice, change: Change) {
  const { el, update } = buildPresetRow<BandPreset>({
    builtIn: builtInBandPresets,
    read: () => readBandPresets(prefs.get('bandSplitterPresets')),
    store: (changed) => prefs.set('bandSplitterPresets', changed),
    current() {
      const { crossovers, slope } = current();
      return { name: `${crossovers.length + 1} Bands`, crossovers, slope };
    },
    find: (presets) => findBandPreset(presets, current()),
    choose: (preset) =>
      change({ crossovers: fitCrossovers(preset, rate), slope: preset.slope ?? current().slope }),
  });
  return { el, show: update };
}

/** Builds the graph: the bands as coloured areas, with a draggable handle for each crossover. */
function buildGraph(rate: number, current: () => Choice, change: Change) {
  const nyquist = rate / 2;
  const axis = () => frequencyAxis(nyquist, current().scale === 'log');
  const plot = createPlot('band-graph', 'Frequency bands', (context, width, height) => {
    const { toX } = axis();
    const bottom = height - labelHeight;
    const bands = bandRanges(current().crossovers, nyquist);
    const xOf = (frequency: number) => Math.round(toX(frequency) * width);
    context.globalAlpha = 0.32;
    bands.forEach(({ min, max }, band) => {
      context.fillStyle = bandColors[band];
      context.fillRect(xOf(min), 0, xOf(max) - xOf(min), bottom);
    });
    context.globalAlpha = 1;
    const gridFrequencies =
      current().scale === 'log'
        ? logGrid.filter((frequency) => frequency < nyquist)
        : linearFrequencyGrid(nyquist);
    const gridX = gridFrequencies.map((frequency) => toX(frequency) * width);
    drawPlotGrid(context, width, bottom, gridX, [], readCssVar('--divider'));
    bands.slice(1).forEach(({ min }, i) => {
      context.fillStyle = bandColors[i + 1];
      context.fillRect(xOf(min) - 1, 0, 2, bottom);
    });
    let labelsEnd = 0;
    gridX.forEach((x, i) => {
      const label = formatTickHz(gridFrequencies[i]);
      const half = context.measureText(label).width / 2;
      if (x - half < labelsEnd || x + half > width) return;
      drawPlotLabel(context, label, x, bottom + 4, 'center');
      labelsEnd = x + half + 6;
    });
  });
  const move = (index: number, frequency: number) =>
    change({ crossovers: moveCrossover(current().crossovers, index, frequency, rate) });
  const handles = createPlotHandles(plot, {
    snapshot() {
      const { crossovers } = current();
      return () => change({ crossovers });
    },
    drag: (index, x) => move(index, axis().toHz(x)),
    key(index, { key, shiftKey }) {
      const factor = shiftKey ? 1.12 : 1.02;
      const frequency = current().crossovers[index];
      if (key === 'ArrowRight' || key === 'ArrowUp') move(index, frequency * factor);
      else if (key === 'ArrowLeft' || key === 'ArrowDown') move(index, frequency / factor);
      else return false;
      return true;
    },
  });
  return {
    el: plot.el,
    show({ crossovers }: Choice) {
      plot.redraw();
      handles.show(
        crossovers.map((frequency, i) => ({
          label: `Crossover ${i + 1}`,
          left: `${100 * axis().toX(frequency)}%`,
          top: `calc((100% - ${labelHeight}px) / 2)`,
          value: Math.round(frequency),
          min: bandMinFrequency,
          max: Math.round(nyquist) - 1,
          valueText: formatBandHz(frequency),
        })),
      );
    },
  };
}

/**
 * Builds a button for each possible band, which sets the number of bands. Clicking the highest active one removes its
 * band.
 */
function buildCounts(rate: number, current: () => Choice, change: Change) {
  const buttons = bandColors.map((color, i) =>
    buildElement(
      'button.band-count',
      {
        type: 'button',
        disabled: i === 0,
        title: i === 0 ? 'At least two bands' : `${i + 1} bands`,
        style: { '--band': color },
        onclick() {
          const { crossovers } = current();
          const count = Math.max(2, crossovers.length === i ? i : i + 1);
          change({ crossovers: changeBandCount(crossovers, count, rate) });
          announce(`${count} bands`);
        },
      },
      i + 1,
    ),
  );
  return {
    el: buildElement('div.band-counts', { role: 'group', 'aria-label': 'Number of bands' }, buttons),
    show: ({ crossovers }: Choice) =>
      buttons.forEach((button, i) => setPressed(button, i <= crossovers.length)),
  };
}

/** Builds the table with the edges of each band. */
function buildTable(rate: number, current: () => Choice, change: Change) {
  const nyquist = rate / 2;
  const el = buildElement('div.band-table');
  const createField = (band: number) => {
    const field = buildNumberField({
      'aria-label': `Band ${band + 1} maximum (Hz)`,
      min: bandMinFrequency,
      max: Math.floor(nyquist) - 1,
      step: 'any',
      onchange() {
        const { crossovers } = current();
        const moved = Number.isFinite(field.valueAsNumber)
          ? moveCrossover(crossovers, band, field.valueAsNumber, rate)
          : crossovers;
        change({ crossovers: moved });
      },
    });
    return field;
  };
  let fields: HTMLInputElement[] = [];
  let texts: HTMLElement[][] = [];
  // Rebuilt only if the number of bands changes, so that the fields keep the focus.
  const build = (count: number) => {
    fields = Array.from({ length: count - 1 }, (_, band) => createField(band));
    texts = Array.from({ length: 3 }, () => Array.from({ length: count }, () => buildElement('span')));
    const [lowest, highest, widths] = texts;
    const swatches = lowest.map((_, band) =>
      buildElement('span.swatch', { style: { '--band': bandColors[band] } }, band + 1),
    );
    const rows: [string, HTMLElement[]][] = [
      ['Band', swatches],
      ['Minimum', lowest],
      [
        'Maximum',
        highest.map((text, band) => buildElement('label', fields[band] ?? text, fields[band] && ' Hz')),
      ],
      ['Bandwidth', widths],
    ];
    el.style.setProperty('--bands', String(count));
    el.replaceChildren(...rows.flatMap(([name, cells]) => [buildElement('span.heading', name), ...cells]));
  };
  return {
    el,
    show({ crossovers }: Choice) {
      if (fields.length !== crossovers.length) build(crossovers.length + 1);
      bandRanges(crossovers, nyquist).forEach(({ min, max, width }, band) => {
        [min, max, width].forEach((value, row) => {
          texts[row][band].textContent = formatBandHz(value);
        });
        if (fields[band]) fields[band].value = String(Math.round(max * 10) / 10);
      });
    },
  };
}

function buildOptions({ scale, slope }: Choice, change: Change): HTMLElement {
  const scales = createSelect({
    value: scale,
    options: [
      { value: 'log', label: 'Logarithmic' },
      { value: 'linear', label: 'Linear' },
    ],
    onChange: (value) => change({ scale: value as Choice['scale'] }),
  });
  const slopes = createSelect({
    value: slope,
    options: crossoverSlopes.map(([value, label]) => ({ value, label })),
    onChange: (value) => change({ slope: Number(value) as Choice['slope'] }),
  });
  return buildElement(
    'div.band-options',
    buildElement('label', 'Scale: ', scales),
    buildElement('label', 'Crossover steepness: ', slopes),
  );
}
