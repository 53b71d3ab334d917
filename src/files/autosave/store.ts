import type { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { readBytes } from '../formats/bytes';
import { isOrphan, writeOriginFile } from '../origin/origin-files';
import { hasFile, openFolder } from './folder';
import { type AutosaveRecord, headerBytes, isAutosaveRecord } from './record';
import { readLayout, type SampleFiles } from './sample-files';

/**
 * Copies of unsaved audio in the browser's private file system: samples in "{key}.1", "{key}.2" and so on, those of a take
 * in "{key}.wav", and, once they are whole, "{key}.json".
 */
export class AutosaveStore {
  /** Writes what the copy does not hold yet, and then the record: until that stands, the one before it does. */
  async write(state: AudioState, record: AutosaveRecord, samples: SampleFiles): Promise<void> {
    const folder = await openFolder();
    const layout = await samples.add(state, (name, fill) => writeOriginFile(folder, name, fill));
    const text = JSON.stringify({ ...record, layout });
    await writeOriginFile(folder, `${record.key}.json`, (file) => file.write(text));
    for (const name of samples.forgetUnused(layout)) await this.#removeFile(name).catch(() => {});
  }

  /** Whether there is a record. */
  has(key: string): Promise<boolean> {
    return hasFile(`${key}.json`);
  }

  /** In parts, since no browser reads a long recording in one go. Reports the share that is read. */
  async readAudio(
    { key, layout, sampleRate: rate }: AutosaveRecord,
    report: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<{ sampleRate: number; channels: SampleChannel[] }> {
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
    return { sampleRate, channels };
  }

  /** The record goes first, since samples without one are offered to nobody. */
  async remove(key: string): Promise<void> {
    for (const name of recordNames(key)) await this.#removeFile(name);
    for await (const name of (await openFolder()).keys()) {
      if (name.startsWith(`${key}.`)) await this.#removeFile(name);
    }
  }

  /** Every record that can be read. Clears away what no longer belongs to one. */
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
 * Where the record of a copy is. Firefox, killed while a new one takes the place of the old one, leaves that empty or
 * removes it, and has the new one beside it.
 */
const recordNames = (key: string) => [`${key}.json`, `${key}.json.new`];

/** Undefined for what can never become a record, null for one that another tab is just writing. */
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
