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

/** What the samples of all open documents take, as 32-bit floats. What a session shares with an open file counts once. */
export function openAudioBytes({ documents }: App): number {
  const channels = new Set(documents.flatMap(channelsOf));
  const samples = [...channels].reduce((total, { length }) => total + length, 0);
  return samples * Float32Array.BYTES_PER_ELEMENT;
}

type Channel = { readonly length: number };

function channelsOf(document: AppDocument): readonly Channel[] {
  if (document instanceof AudioDocument) return document.state.channels;
  const { pool } = document as SessionDocument;
  return pool ? [...pool.values()].flatMap(({ channels }) => channels) : [];
}
