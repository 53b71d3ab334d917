import type { AudioDocument } from '../../audio/audio-document';
import type { PeakBudget } from '../../audio/peaks';
import { OverviewPeaks } from '../../timeline/overview-peaks';

/** The peaks of the whole file for the overview bar. */
export class FileOverview {
  readonly #doc: AudioDocument;
  readonly #peaks: OverviewPeaks[] = [];

  constructor(doc: AudioDocument) {
    this.#doc = doc;
  }

  /**
   * The lowest and highest sample of each column, in an array for each channel. `merged` combines all channels into one
   * array.
   */
  read(columns: number, frames: number, merged: boolean, budget: PeakBudget): Float32Array[] {
    if (this.#doc.length === 0) return [];
    const lanes = this.#doc.state.channels.map((channel, c) => {
      this.#peaks[c] ??= new OverviewPeaks();
      return this.#peaks[c].read(channel, frames / columns, columns, budget);
    });
    return merged ? [mergePeaks(lanes)] : lanes;
  }
}

/** Merges the peaks of all lanes into the first array. */
function mergePeaks([first, ...others]: Float32Array[]): Float32Array {
  for (const lane of others) {
    for (let i = 0; i < first.length; i += 2) {
      first[i] = Math.min(first[i], lane[i]);
      first[i + 1] = Math.max(first[i + 1], lane[i + 1]);
    }
  }
  return first;
}
