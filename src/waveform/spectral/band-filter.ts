import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { scientificFilter } from '../../effects/catalogue/scientific-filter';
import { makeChainEntry } from '../../effects/chain-entry';
import { filterMode } from '../../effects/filter-design';
import type { ChainEntry } from '../../engine/mix/chain';
import type { MixGraph } from '../../engine/mix/graph';
import { getSpectralSelection } from './selection';
import { spectralSelectionBounds } from './shapes';

/**
 * An edge of the selection is only filtered within these limits: a minimum in Hz, and a share of the highest frequency.
 */
const minCutoff = 15;
const maxCutoffShare = 0.98;

/** Creates a filter that passes only these frequencies. Null: all of them. */
export function spectralBandFilter(low: number, high: number, rate: number): ChainEntry | null {
  const top = Math.min(20_000, rate / 2);
  const clamp = (frequency: number) => Math.min(top, Math.max(10, frequency));
  const cutsLow = low > minCutoff;
  const cutsHigh = high < maxCutoffShare * top;
  if (!cutsLow && !cutsHigh) return null;
  const { lowPass, highPass, bandPass } = filterMode;
  const values: Partial<typeof scientificFilter.defaults> = {
    type: 0,
    mode: cutsLow && cutsHigh ? bandPass : cutsLow ? highPass : lowPass,
    order: 8,
    cutoff: clamp(cutsLow ? low : high),
    highCutoff: cutsHigh ? clamp(high) : top,
    ripple: 1,
    gain: 0,
  };
  return makeChainEntry(scientificFilter, values, { key: 'spectral-band', rate });
}

/** Filters the playback of a file to its spectral selection, if the setting is on. */
export function filterFileGraph(app: App, graph: MixGraph, document: AudioDocument): void {
  if (!app.prefs.get('spectralPlaySelected')) return;
  const bounds = spectralSelectionBounds(getSpectralSelection(app, document));
  const filter = bounds && spectralBandFilter(bounds.f0, bounds.f1, document.sampleRate);
  if (!filter) return;
  // Copied, since the list may be shared with the preview of an effect's dialog.
  for (const track of graph.tracks)
    track.fx = [...(track.fx ?? []), { ...filter, key: `spectral-band:${track.id}` }];
}
