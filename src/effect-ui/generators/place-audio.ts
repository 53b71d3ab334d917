import { AudioDocument } from '../../audio/audio-document';
import { fitChannels } from '../../audio/channels';
import { insertAt, replaceRange } from '../../audio/edits';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { announce } from '../../core/ui/toast';
import { generatorChannels } from './generator-settings';

export type Placement = 'insert' | 'replace';

export interface PlaceOptions {
  /** The file that was active when the sound was requested. */
  readonly file: AudioDocument | null;
  /** The name of the undo step. */
  readonly label: string;
  /** The name of a new file. */
  readonly name: string;
  readonly placement?: Placement;
}

/**
 * Replaces the selection of a file with new sound, or inserts it at the cursor. Without a file, or if it was closed
 * meanwhile, a new one is made. Returns the document with the sound, or null if there is none.
 */
export async function placeGeneratedAudio(
  app: App,
  generated: readonly SampleChannel[],
  rate: number,
  { file, label, name, placement = 'replace' }: PlaceOptions,
): Promise<AudioDocument | null> {
  const length = generated[0]?.length ?? 0;
  if (length === 0) return null;
  if (!file || !app.documents.includes(file)) {
    const count = generatorChannels(app, file);
    const channels = Array.from({ length: count }, (_, i) => generated[i] ?? generated[0]);
    const created = new AudioDocument({ name: app.uniqueName(name), sampleRate: rate, channels });
    created.savedState = null;
    app.addDocument(created);
    created.setSelection(0, length);
    announce(`${label}: new file created`);
    return created;
  }
  // Another file may be active by now.
  app.activate(file);
  const { state, selection, cursor, channelMask } = file;
  const replaces = placement === 'replace' && file.hasSelection;
  const start = replaces ? selection.start : cursor;
  const clip = {
    sampleRate: rate,
    channels: fitChannels({ channels: generated }, file.channelCount),
    markers: [],
  };
  const placed = replaces
    ? replaceRange(state, selection.start, selection.end, clip, channelMask)
    : insertAt(state, start, clip, channelMask);
  const done = await file.apply(label, placed, {
    selection: { start, end: start + length },
    cursor: start,
  });
  if (done) announce(`${label} inserted`);
  return done ? file : null;
}
