import { fitChannels, sliceFrom } from '../../audio/channels';
import type { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { readBytes } from '../formats/bytes';
import { isOrphan, writeOriginFile } from '../origin/origin-files';
import { hasFile, openFolder } from './folder';
import { type AutosaveRecord, headerBytes, isAutosaveRecord } from './record';
import { readLayout, type SampleFiles } from './sample-files';

/**
 * Stores copies of unsaved audio in the origin private file system: samples in "{key}.1", "{key}.2" and so on or, for
 * takes, in "{key}.wav", and the record in "{key}.json".
 */
export class AutosaveStore {
  /**
   * Writes the missing samples, and then the record. If the page ends before that, the previous record is still valid.
   */
  async write(state: AudioState, record: AutosaveRecord, samples: SampleFiles): Promise<void> {
    const folder = await openFolder();
    const layout = await samples.add(state, (name, fill) => writeOriginFile(folder, name, fill));
    const text = JSON.stringify({ ...record, layout });
    await writeOriginFile(folder, `${record.key}.json`, (file) => file.write(text));
    for (const name of samples.forgetUnused(layout)) await this.#removeFile(name).catch(() => {});
  }

  /** Whether a copy has a record. */
  has(key: string): Promise<boolean> {
    return hasFile(`${key}.json`);
  }

  /** Reads the audio in parts, since browsers fail to read a long recording at once. */
  async readAudio(
    record: AutosaveRecord,
    report: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<{ sampleRate: number; channels: SampleChannel[] }> {
    const { key, layout, sampleRate: rate } = record;
    const folder = await openFolder();
    const open = async (name: string) => (await folder.getFileHandle(name)).getFile();
    if (layout) return { sampleRate: rate, channels: await readLayout(layout, open, report, signal) };
    const file = await open(`${key}.wav`);
    const { readWavHeader } = await import('../formats/wav-reader');
    const { decodePcmFile } = await import('../decode/threads');
    const { sampleRate, pcm } = readWavHeader(await readBytes(file, 0, headerBytes));
    const frames = Math.floor((file.size - headerBytes) / (pcm.channels * 4));
    const samples = { ...pcm, offset: headerBytes, frames };
    const channels = await decodePcmFile(file, samples, { signal, onProgress: report });
    const start = (record.bytes - headerBytes) / (pcm.channels * 4) - record.frames;
    const fitted = fitChannels({ channels }, record.channels);
    return { sampleRate, channels: fitted.map((channel) => sliceFrom(channel, start)) };
  }

  /** Deletes the record first, since samples without a record are not offered for recovery. */
  async remove(key: string): Promise<void> {
    for (const name of recordNames(key)) await this.#removeFile(name);
    for await (const name of (await openFolder()).keys()) {
      if (name.startsWith(`${key}.`)) await this.#removeFile(name);
    }
  }

  /** Returns all readable records. Deletes files without a record. */
  async list(): Promise<AutosaveRecord[]> {
    const files = new Map<string, FileSystemFileHandle>();
    for await (const handle of (await openFolder()).values()) {
      if (handle.kind === 'file') files.set(handle.name, handle as FileSystemFileHandle);
    }
    const records: AutosaveRecord[] = [];
    const keys = new Set([...files.keys()].map(keyOf));
    for (const key of keys) {
      const record = await readRecord(recordNames(key).flatMap((name) => files.get(name) ?? []));
      if (isAutosaveRecord(record)) records.push(record);
      if (record !== undefined) continue;
      for (const [name, handle] of files) {
        const isUseless = keyOf(name) === key && (name === `${key}.json` || (await isOrphan(handle)));
        if (isUseless) await this.#removeFile(name).catch(() => {});
      }
    }
    return records;
  }

  async #removeFile(name: string): Promise<void> {
    try {
      await (await openFolder()).removeEntry(name);
    } catch (error) {
      if ((error as Error).name !== 'NotFoundError') throw error;
    }
  }
}

const keyOf = (name: string) => name.split('.')[0];

/**
 * Names of the record file. If Firefox is killed while it replaces the file, the old one is missing or empty, and the
 * new one still has its temporary name.
 */
const recordNames = (key: string) => [`${key}.json`, `${key}.json.new`];

/** Undefined: these files will never contain a record. Null: another tab is writing it. */
async function readRecord(handles: readonly FileSystemFileHandle[]): Promise<unknown> {
  try {
    for (const handle of handles) {
      const text = await (await handle.getFile()).text();
      if (text) return JSON.parse(text);
    }
    const orphans = await Promise.all(handles.map(isOrphan));
    return orphans.every(Boolean) ? undefined : null;
  } catch (error) {
    return error instanceof SyntaxError ? undefined : null;
  }
}
