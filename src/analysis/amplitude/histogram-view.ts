import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { createPlot } from '../../core/ui/plot/plot';
import { buildLegend } from '../legend';
import { clipToArea, drawPlotFrame, plotArea, trackHover } from '../plot-frame';
import { minBinDb, type RmsHistogram } from './histogram';

/** The histogram of a scan, and the names of its channels. */
export interface ShownHistogram {
  readonly histogram: RmsHistogram;
  readonly names: readonly string[];
  /** Added to RMS levels, in dB. */
  readonly offset: number;
}

/** The minimum distance between horizontal grid lines, in pixels. */
const minLineDistance = 14;

const extraChannelColors = ['#e2c400', '#c25bd6', '#f08a24', '#29c4d6'];

/** A bar chart of the RMS levels. The pointer and the arrow keys select a bin, whose values are then shown as text. */
export function createHistogramView() {
  let shown: ShownHistogram | null = null;
  let hovered: number | null = null;
  const readout = buildElement('output.reading');
  const legend = buildLegend();
  const plot = createPlot('rms-histogram', 'RMS histogram', draw);
  plot.el.setAttribute('role', 'img');
  plot.el.tabIndex = 0;
  const el = buildElement('div.histogram-view', plot.el, buildElement('div.plot-foot', readout, legend.el));

  const levelOf = (bin: number) => Math.round(minBinDb + bin + shown!.offset);

  function draw(context: CanvasRenderingContext2D, width: number, height: number): void {
    if (!shown) return;
    // Updated with each redraw, since the colours depend on the theme.
    legend.show(shown.names.map((label, channel) => ({ label, color: channelColor(channel) })));
    const { lo, hi, series } = shown.histogram;
    const area = plotArea(width, height);
    const { left, right, top, bottom } = area;
    const binWidth = (right - left) / (hi - lo + 1);
    const highest = Math.max(1, ...series.flatMap((shares) => shares.slice(lo, hi + 1)));
    const maxShare = 5 * Math.ceil(highest / 5);
    const yOf = (share: number) => bottom - (share / maxShare) * (bottom - top);
    const preferredStep = maxShare <= 10 ? 2 : maxShare <= 30 ? 5 : 10;
    const shareStep =
      [2, 5, 10, 20].find((step) => step >= preferredStep && bottom - yOf(step) >= minLineDistance) ??
      maxShare;
    const levelStep = [1, 2, 3, 6, 12, 24].find((step) => step * binWidth >= 30) ?? 24;
    const bins = Array.from({ length: hi - lo + 1 }, (_, i) => lo + i);
    drawPlotFrame(
      context,
      area,
      bins
        .filter((bin) => levelOf(bin) % levelStep === 0)
        .map((bin) => ({ at: left + (bin - lo + 0.5) * binWidth, label: String(levelOf(bin)) })),
      Array.from({ length: Math.floor(maxShare / shareStep) + 1 }, (_, i) => ({
        at: yOf(i * shareStep),
        label: `${i * shareStep}%`,
      })),
    );
    clipToArea(context, area, () => {
      if (hovered !== null) {
        context.globalAlpha = 0.15;
        context.fillStyle = readCssVar('--text-strong');
        context.fillRect(left + (hovered - lo) * binWidth, top, binWidth, bottom - top);
      }
      context.globalAlpha = 0.85;
      const barWidth = binWidth / series.length;
      series.forEach((shares, channel) => {
        context.fillStyle = channelColor(channel);
        for (const bin of bins) {
          if (shares[bin] === 0) continue;
          const y = yOf(shares[bin]);
          const x = left + (bin - lo) * binWidth + channel * barWidth;
          context.fillRect(x, y, Math.max(1, barWidth - (binWidth > 6 ? 1 : 0)), bottom - y);
        }
      });
      context.globalAlpha = 1;
    });
  }

  function read(): string {
    if (!shown) return '';
    const { histogram, names } = shown;
    const [first] = histogram.series;
    if (hovered === null) {
      const mostCommon = first.indexOf(Math.max(...first));
      return `Most common RMS level: ${levelOf(mostCommon)} dB (${names[0]})`;
    }
    const shares = histogram.series.map(
      (share, channel) => `  ${names[channel]} ${share[hovered!].toFixed(1)} %`,
    );
    return `${levelOf(hovered)} dB${shares.join('')}`;
  }

  function hover(bin: number | null): void {
    hovered = bin;
    readout.textContent = read();
    plot.el.ariaLabel = `RMS histogram. ${read()}`;
    plot.redraw();
  }

  trackHover(plot.el, (x) => {
    if (!shown) return;
    const { lo, hi } = shown.histogram;
    const { left, right } = plotArea(plot.el.clientWidth, plot.el.clientHeight);
    const bin = x === null ? -1 : lo + Math.floor(((x - left) / (right - left)) * (hi - lo + 1));
    hover(bin >= lo && bin <= hi ? bin : null);
  });
  plot.el.addEventListener('keydown', (event) => {
    if (!shown) return;
    const { lo, hi } = shown.histogram;
    if (event.key === 'ArrowLeft') hover(Math.max(lo, (hovered ?? hi + 1) - 1));
    else if (event.key === 'ArrowRight') hover(Math.min(hi, (hovered ?? lo - 1) + 1));
    else if (event.key === 'Escape') hover(null);
    else return;
    event.preventDefault();
    event.stopPropagation();
  });

  return {
    el,
    show(histogram: ShownHistogram | null): void {
      shown = histogram;
      hover(null);
    },
  };
}

function channelColor(channel: number): string {
  if (channel < 2) return readCssVar(channel === 0 ? '--wave' : '--accent-strong');
  return extraChannelColors[(channel - 2) % extraChannelColors.length];
}
