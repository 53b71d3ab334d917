import { AudioDocument } from '../../audio/audio-document';
import { blockFrames } from '../../audio/samples';
import { markersInRange } from '../../core/documents/markers';
import { backupQuota, quotaExceededError } from '../../core/free-storage';
import { Thread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { Recording } from '../../recording/recording';
import { hasFile, openFolder } from './folder';
import { type AutosaveRecord, autosaveBytes, buildAutosaveRecord } from './record';
import type { TakeProtocol } from './take-messages';
import TakeWorker from './take-worker?worker&inline';

/** The interval between updates, and so the most audio that a crash can lose. */
const updateSeconds = 1;
/**
 * The maximum for one write if the disk is behind. Each write has a constant overhead, so larger ones catch up faster.
 */
const maxWriteFrames = 16 * blockFrames;

/** The part of a take that documents consist of, as properties of its record. */
export type TakeExtent = Pick<AutosaveRecord, 'frames' | 'channels' | 'bytes'>;

/**
 * Writes a take to a file while it is recorded. A thread appends one block at a time. What a slow or full disk has not
 * accepted yet stays in memory, where the recording keeps the whole take.
 */
export class TakeCopy {
  /** The prefix of the file names. */
  key: string;
  readonly #tab: string;
  readonly #recording: Recording;
  readonly #document: AudioDocument;
  readonly #thread = new Thread<TakeProtocol>(() => new TakeWorker());
  /** Frames written so far. */
  #written = 0;
  /** The last record. Null: nothing was written yet. */
  #record: AutosaveRecord | null = null;
  /** The length of the take at which the next update is due, in frames. */
  #nextLength = 0;
  #writing: Promise<void> | null = null;

  constructor(recording: Recording, document: AudioDocument, key: string, tab: string) {
    this.key = key;
    this.#tab = tab;
    this.#recording = recording;
    this.#document = document;
  }

  /** Writes new audio once a second. After an error, the next update retries. */
  async update(): Promise<void> {
    const { take, sampleRate } = this.#recording;
    if (this.#writing || take.length < this.#nextLength) return;
    this.#nextLength = take.length + updateSeconds * sampleRate;
    this.#writing = this.#writeNew().finally(() => {
      this.#writing = null;
    });
    await this.#writing;
  }

  /** Writes the rest, and closes the file. With an extent, it becomes the copy of documents with that part of the take. */
  async end(extent: TakeExtent | null): Promise<void> {
    try {
      await this.#writing?.catch(() => {});
      await this.#writeNew();
      if (this.#record)
        await this.#thread.run({ type: 'close', record: extent && { ...this.#record, ...extent } });
    } finally {
      this.#thread.end();
    }
  }

  async #writeNew(): Promise<void> {
    const { take } = this.#recording;
    if (this.#written > 0 && !(await hasFile(`${this.key}.wav`))) await this.#restart();
    while (this.#written < take.length) {
      const end = Math.min(take.length, this.#written + maxWriteFrames);
      const file = this.#asDocument(end);
      const written = autosaveBytes(this.#asDocument(this.#written));
      if (autosaveBytes(file) > (await backupQuota(written))) throw quotaExceededError();
      // The take was recorded into a document with other audio.
      const isPart = this.#recording.document && this.#document.length > take.length;
      const name = isPart ? `Recording in ${file.name}` : file.name;
      const record = { ...buildAutosaveRecord(file, this.key, this.#tab), name };
      const channels = file.state.channels.map((channel) => channel.toArray(this.#written));
      await this.#thread.run(transfer({ type: 'append', record, channels }, channels));
      this.#written = end;
      this.#record = record;
    }
  }

  /**
   * Browsers may evict a page's files while it is open. Then the whole take is written again, under another name
   * because the old file stays locked.
   */
  async #restart(): Promise<void> {
    this.#thread.end();
    await (await openFolder()).removeEntry(`${this.key}.json`).catch(() => {});
    this.key += '-again';
    this.#written = 0;
  }

  /** Returns the take up to a frame as a document, with the markers that were set during the recording. */
  #asDocument(end: number): AudioDocument {
    const { take, sampleRate, start } = this.#recording;
    const { name, info, state } = this.#document;
    return new AudioDocument({
      name,
      sampleRate,
      channels: take.toChannels().map((channel) => channel.slice(0, end)),
      markers: markersInRange(state.markers, start, start + end),
      meta: state.meta,
      info,
    });
  }
}
