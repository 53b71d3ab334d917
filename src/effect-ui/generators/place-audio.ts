import { AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import { fitChannels } from '../../audio/channels';
import { insertAt, replaceRange } from '../../audio/edits';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { announce } from '../../core/ui/toast';
import { generatorChannels } from './generator-settings';

export type Placement = 'insert' | 'replace';

export interface PlaceOptions {
  /** Names the step. */
  readonly label: string;
  /** Names a new file. */
  readonly name: string;
  readonly placement?: Placement;
}

/**
 * Puts new sound where the selection is, or at the cursor; into a file of its own where none is open. Answers with the
 * document that has it, or null when there is no sound.
 */
export async function placeGeneratedAudio(
  app: App,
  generated: readonly SampleChannel[],
  rate: number,
  { label, name, placement = 'replace' }: PlaceOptions,
): Promise<AudioDocument | null> {
  const length = generated[0]?.length ?? 0;
  if (length === 0) return null;
  const document = activeAudioDocument(app);
  if (!document) {
    const channels = Array.from({ length: generatorChannels(app) }, (_, i) => generated[i] ?? generated[0]);
    const created = new AudioDocument({ name: app.uniqueName(name), sampleRate: rate, channels });
    created.savedState = null;
    app.addDocument(created);
    created.setSelection(0, length);
    announce(`${label}: new file created`);
    return created;
  }
  const { state, selection, cursor, channelMask } = document;
  const replaces = placement === 'replace' && document.hasSelection;
  const start = replaces ? selection.start : cursor;
  const clip = {
    sampleRate: rate,
    channels: fitChannels({ channels: generated }, document.channelCount),
    markers: [],
  };
  const placed = replaces
    ? replaceRange(state, selection.start, selection.end, clip, channelMask)
    : insertAt(state, start, clip, channelMask);
  const done = await document.apply(label, placed, {
    selection: { start, end: start + length },
    cursor: start,
  });
  if (done) announce(`${label} inserted`);
  return done ? document : null;
}
