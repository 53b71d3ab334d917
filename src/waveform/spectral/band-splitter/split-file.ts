import { AudioDocument } from '../../../audio/audio-document';
import { cropToRange } from '../../../audio/edits';
import { makeChannels } from '../../../audio/make-channels';
import { stateLength } from '../../../audio/state';
import type { App } from '../../../core/app';
import { stripExtension } from '../../../core/file-names';
import { runInSlices } from '../../../core/ui/progress';
import { bandRanges, formatBandEdge } from './crossovers';
import { openBandSplitterDialog } from './dialog';
import { BandSplitter } from './split';

/** Splits the selection, or the whole file, into a new file for each frequency band. */
export async function splitIntoBandFiles(document: AudioDocument, app: App): Promise<void> {
  const choice = await openBandSplitterDialog(app, document);
  if (!choice) return;
  const { crossovers, slope } = choice;
  const { info, name } = document;
  const range = cropToRange(document.state, ...document.editRange());
  const { sampleRate, meta } = range;
  const splitters = range.channels.map(() => new BandSplitter(crossovers, sampleRate, slope));
  const bands = bandRanges(crossovers, Math.round(sampleRate / 2));
  const channels = await runInSlices('Frequency Band Splitter', (checkpoint) =>
    makeChannels(
      bands.length * splitters.length,
      stateLength(range),
      (from, to) => splitters.flatMap((splitter, c) => splitter.split(range.channels[c].toArray(from, to))),
      checkpoint,
    ),
  );
  if (!channels) return;
  bands.forEach(({ min, max }, band) => {
    const title = `${stripExtension(name)} ${formatBandEdge(min)}-${formatBandEdge(max)}`;
    const file = new AudioDocument({
      name: app.uniqueName(title),
      sampleRate,
      channels: splitters.map((_, c) => channels[c * bands.length + band]),
      info,
      meta,
    });
    file.savedState = null;
    app.addDocument(file, { activate: band === 0 });
  });
  app.setStatus(`Split into ${bands.length} band files`);
}
