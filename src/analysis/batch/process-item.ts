import type { AudioDocument } from '../../audio/audio-document';
import { cropToRange } from '../../audio/edits';
import { highestPeak } from '../../audio/peaks';
import { type AudioState, stateLength } from '../../audio/state';
import { cancellation } from '../../core/command';
import { fileExtension } from '../../core/file-names';
import { untilAborted } from '../../core/until-aborted';
import { createYielder } from '../../core/yielder';
import type { Favorite } from '../../effect-ui/favorites/favorite';
import { type BatchExportSettings, buildEncodeOptions } from '../../files/export/batch-settings';
import { encodeAudio } from '../../files/export/encode-audio';
import { clippingNote, droppedChannelsNote, droppedMarkersNote } from '../../files/export/export-defaults';
import { formatName, getExportFormat } from '../../files/export/export-formats';
import type { ExportOptions } from '../../files/export/export-options';
import { openAudioFile } from '../../files/open';
import { foreignMetadataOf } from '../../files/opened-file';
import { readCloudFile } from '../../files/sdk';
import type { BatchItem, BatchSource } from './items';
import type { BatchControls, BatchResult } from './run-batch';
import { runFavoriteOnState } from './run-favorite';

const blockFrames = 2 ** 20;

/** The audio of a row, and its document. */
interface LoadedItem {
  readonly state: AudioState;
  readonly doc: AudioDocument;
  /** Describes the damage of a file that could only be read in part. */
  readonly flaw?: string;
}

export interface ProcessItemOptions extends BatchControls {
  /** Null: only convert. */
  readonly favorite: Favorite | null;
  readonly settings: BatchExportSettings;
  /** Resolves to the name of the written file. */
  write(name: string, data: Blob): Promise<string>;
}

/** Reads a row's audio, applies the favorite, encodes the result and writes it. */
export async function processBatchItem(
  item: BatchItem,
  { favorite, settings, write, signal, onProgress }: ProcessItemOptions,
): Promise<BatchResult> {
  onProgress(0.02);
  const { doc, flaw, ...loaded } = await loadBatchItem(item, signal);
  throwIfAborted(signal);
  onProgress(0.1);
  const state = await runFavoriteOnState(favorite, loaded.state, {
    doc,
    signal,
    onProgress: (fraction) => onProgress(0.1 + 0.5 * fraction),
  });
  throwIfAborted(signal);
  onProgress(0.6);
  const { data, lossNote } = await encodeState(doc, state, settings, {
    signal,
    onProgress: (fraction) => onProgress(0.6 + 0.35 * fraction),
  });
  throwIfAborted(signal);
  const output = await write(item.output, data);
  onProgress(1);
  return { output, message: [flaw, lossNote].filter(Boolean).join(' ') };
}

/**
 * Encodes processed audio, together with the metadata of its original file that still applies. `sourceChannelCount` is
 * the number of channels before a conversion. `lossNote` describes what the format could not store.
 */
export async function encodeState(
  doc: AudioDocument,
  state: AudioState,
  settings: BatchExportSettings,
  {
    sourceChannelCount = state.channels.length,
    ...controls
  }: Partial<BatchControls> & { sourceChannelCount?: number },
): Promise<{ data: Blob; lossNote: string }> {
  const { sampleRate, markers, channels } = state;
  const options = buildEncodeOptions(settings, { sampleRate, channels: channels.length });
  const length = stateLength(state);
  const foreign = await foreignMetadataOf(doc, { length, sampleRate, markers }, options.sampleRate);
  const data = await encodeAudio({ ...state, foreign }, options, controls);
  const notes = [
    describeLostChannels(settings, sourceChannelCount, options),
    droppedMarkersNote(state, options),
    clippingNote(await findPeak(state), options),
  ];
  return { data, lossNote: notes.filter(Boolean).join(' ') };
}

function describeLostChannels(
  settings: BatchExportSettings,
  sourceChannelCount: number,
  options: ExportOptions,
): string | false {
  if (settings.channels !== 'source') return droppedChannelsNote(sourceChannelCount, options);
  const name = formatName(getExportFormat(options.format)!);
  const lost = `${name} stores only ${options.channels} of the ${sourceChannelCount} channels.`;
  return options.channels !== sourceChannelCount && lost;
}

/** Finds the absolute peak without blocking the page. */
async function findPeak({ channels }: AudioState): Promise<number> {
  const pause = createYielder();
  const { length } = channels[0];
  let peak = 0;
  for (let at = 0; at < length; at += blockFrames) {
    peak = Math.max(peak, highestPeak(channels, at, Math.min(length, at + blockFrames)));
    await pause();
  }
  return peak;
}

/** Loads the audio of a row. Files that are not open are read into a temporary document. */
async function loadBatchItem({ name, source }: BatchItem, signal: AbortSignal): Promise<LoadedItem> {
  if (source.type === 'doc' || source.type === 'range') {
    const { doc } = source;
    await untilAborted(doc.whenSettled(), signal);
    const { state } = doc;
    return { doc, state: source.type === 'doc' ? state : cropToRange(state, source.start, source.end) };
  }
  let flaw: string | undefined;
  const doc = await openAudioFile(
    await readSource(source),
    name,
    source.type === 'local' ? { type: 'local' } : { type: 'ombrix', path: source.path },
    {
      signal,
      onFlaw(text) {
        flaw = `The file ${text}`;
      },
    },
  );
  return { doc, state: doc.state, flaw };
}

function readSource(source: Extract<BatchSource, { type: 'ombrix' | 'local' }>): Promise<Blob> | Blob {
  if (source.type === 'local') return source.file;
  return source.item?.read?.() ?? readCloudFile(source.path);
}

function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw cancellation();
}

/** The ratio of decoded to stored bytes, by file extension. Other formats count as lossy, with a higher ratio. */
const decodedSizeRatios: Readonly<Record<string, number>> = { wav: 2, aif: 2, aiff: 2, aifc: 2, flac: 4 };

/**
 * Estimates the memory that a row takes during processing, in bytes. Files that are not open count twice: for their
 * audio before and after.
 */
export function batchItemBytes({ name, source }: BatchItem): number {
  switch (source.type) {
    case 'doc':
      return 4 * source.doc.length * source.doc.channelCount;
    case 'range':
      return 4 * (source.end - source.start) * source.doc.channelCount;
    default: {
      const size = (source.type === 'local' ? source.file.size : source.item?.size) ?? 0;
      return 2 * size * (decodedSizeRatios[fileExtension(name)] ?? 24);
    }
  }
}
