import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import type { SessionDocument } from '../core/session';
import { formatFileSize } from '../core/ui/byte-size';

/** Warns each time that open files begin to take more memory than the user wants. */
export function warnOfMemory(app: App): void {
  let armed = true;
  app.on('documents', () => {
    const limit = app.prefs.get('memoryWarnMb') * 1024 ** 2;
    const used = openAudioBytes(app);
    const over = limit > 0 && used > limit;
    if (over && armed) {
      app.notify(
        `Open files use about ${formatFileSize(used)} of memory. Save and close files you no longer need ` +
          'to keep the browser responsive.',
      );
    }
    armed = !over;
  });
}

/** What the samples of all open documents take, as 32-bit floats. */
export function openAudioBytes({ documents }: App): number {
  const samples = documents
    .flatMap(channelLists)
    .reduce((total, channels) => total + countSamples(channels), 0);
  return samples * Float32Array.BYTES_PER_ELEMENT;
}

type ChannelList = readonly { readonly length: number }[];

function channelLists(document: AppDocument): ChannelList[] {
  if (document instanceof AudioDocument) return [document.state.channels];
  const { pool } = document as SessionDocument;
  return pool ? [...pool.values()].map(({ channels }) => channels) : [];
}

function countSamples(channels: ChannelList): number {
  return channels.length * (channels[0]?.length ?? 0);
}
