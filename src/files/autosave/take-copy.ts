import { AudioDocument } from '../../audio/audio-document';
import { blockFrames } from '../../audio/samples';
import { markersInRange } from '../../core/documents/markers';
import { backupQuota, quotaExceededError } from '../../core/free-storage';
import { Thread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { Recording } from '../../recording/recording';
import { hasFile, openFolder } from './folder';
import { autosaveBytes, buildAutosaveRecord } from './record';
import type { TakeProtocol } from './take-messages';
import TakeWorker from './take-worker?worker&inline';

/** How much of a take a crash may cost. */
const pieceSeconds = 1;
/** What is written at once where the disk is behind: each time costs it the same, however little that is. */
const mostFrames = 16 * blockFrames;

/**
 * The file that a take goes to while it is recorded. A thread appends to it, and is handed one piece at a time: what
 * a slow or full disk does not take yet waits in the recording, which holds the whole take anyway.
 */
export class TakeCopy {
  /** Names the files. */
  key: string;
  readonly #tab: string;
  readonly #recording: Recording;
  readonly #document: AudioDocument;
  readonly #thread = new Thread<TakeProtocol>(() => new TakeWorker());
  /** Bytes that the file may have. */
  #budget = backupQuota();
  /** In frames, as all lengths here. */
  #written = 0;
  /** How long the take has to be for the next piece. */
  #enough = 0;
  #writing: Promise<void> | null = null;

  constructor(recording: Recording, document: AudioDocument, key: string, tab: string) {
    this.key = key;
    this.#tab = tab;
    this.#recording = recording;
    this.#document = document;
  }

  /** Writes what has come in, once a second. After a failure, the next call that is due tries again. */
  async update(): Promise<void> {
    const { take, sampleRate } = this.#recording;
    if (this.#writing || take.length < this.#enough) return;
    this.#enough = take.length + pieceSeconds * sampleRate;
    this.#writing = this.#catchUp().finally(() => {
      this.#writing = null;
    });
    await this.#writing;
  }

  /** Lets the file grow into storage that was freed since it was begun. */
  extendBudget(): void {
    const written = autosaveBytes(this.#asFile(this.#written));
    this.#budget = backupQuota().then((free) => written + free);
  }

  /** Writes the rest. The file is then left alone. */
  async end(): Promise<void> {
    try {
      await this.#writing?.catch(() => {});
      await this.#catchUp();
      if (this.#written > 0) await this.#thread.run({ type: 'close' });
    } finally {
      this.#thread.end();
    }
  }

  async #catchUp(): Promise<void> {
    const { take } = this.#recording;
    if (this.#written > 0 && !(await hasFile(`${this.key}.wav`))) await this.#beginAnew();
    while (this.#written < take.length) {
      const end = Math.min(take.length, this.#written + mostFrames);
      const file = this.#asFile(end);
      if (autosaveBytes(file) > (await this.#budget)) throw quotaExceededError();
      // Into a file that had sound before.
      const isPart = this.#recording.document && this.#document.length > take.length;
      const name = isPart ? `Recording in ${file.name}` : file.name;
      const record = { ...buildAutosaveRecord(file, this.key, this.#tab), name };
      const channels = file.state.channels.map((channel) => channel.toArray(this.#written));
      await this.#thread.run(transfer({ type: 'append', record, channels }, channels));
      this.#written = end;
    }
  }

  /**
   * Browsers may clear what a page has stored while it is open. All of the take is written again then, under another name:
   * the old one stays locked.
   */
  async #beginAnew(): Promise<void> {
    this.#thread.end();
    await (await openFolder()).removeEntry(`${this.key}.json`).catch(() => {});
    this.key += '-again';
    this.#written = 0;
  }

  /** The take up to a frame as a file of its own, with the markers that were set meanwhile. */
  #asFile(end: number): AudioDocument {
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
