import { AudioDocument } from '../audio/audio-document';
import { historyBytes, trimHistory } from '../audio/history-memory';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { isSession } from '../core/session';
import { formatFileSize } from '../core/ui/byte-size';
import { debounce } from '../core/ui/debounce';

/** The share of the device's memory for the undo history. */
const historyShare = 0.25;
/** For browsers that don't report the memory. */
const defaultMemoryGb = 8;

/** Limits the memory of the undo history by removing the oldest steps. Notifies the user once. */
export function limitHistoryMemory(app: App): void {
  const { deviceMemory = defaultMemoryGb } = navigator as { deviceMemory?: number };
  let notified = false;
  const check = debounce(() => {
    const files = app.documents.filter((document) => document instanceof AudioDocument);
    if (!trimHistory(files, historyShare * deviceMemory * 1024 ** 3) || notified) return;
    notified = true;
    app.notify('The oldest undo steps were removed, because they took too much memory.');
  }, 300);
  app.on('doc-change', (_, { kind }) => {
    if (kind === 'edit') check();
  });
}

/** Notifies the user whenever open files exceed the memory limit of the settings. */
export function warnOfMemory(app: App): void {
  let armed = true;
  const check = () => {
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
  };
  app.on('documents', check);
  const checkSoon = debounce(check, 300);
  app.on('doc-change', (_, { kind }) => {
    if (kind === 'edit') checkSoon();
  });
}

/**
 * The memory of the samples in all open documents and their undo history. Channels that a session shares with an open
 * file count once.
 */
export function openAudioBytes({ documents }: App): number {
  const channels = new Set(documents.flatMap(channelsOf));
  const samples = [...channels].reduce((total, { length }) => total + length, 0);
  const files = documents.filter((document) => document instanceof AudioDocument);
  return samples * Float32Array.BYTES_PER_ELEMENT + historyBytes(files);
}

type Channel = { readonly length: number };

function channelsOf(document: AppDocument): readonly Channel[] {
  if (document instanceof AudioDocument) return document.state.channels;
  return isSession(document) ? [...document.pool.values()].flatMap(({ channels }) => channels) : [];
}
