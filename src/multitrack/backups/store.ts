import type { SampleChannel } from '../../audio/samples';
import { createYielder } from '../../core/yielder';
import { headerBytes } from '../../files/autosave/record';
import { floatWavHeader } from '../../files/formats/wav-file';
import { isOrphan, writeOriginFile } from '../../files/origin/origin-files';
import { openOriginFolder } from '../../files/origin/origin-folder';
import { type BackupManifest, type BackupMedia, isBackupManifest } from './manifest';

const openFolder = (...inside: string[]) => openOriginFolder('quavelle-session-backups', ...inside);

/** What is written at a time, in frames of every channel. */
const pieceFrames = 2 ** 17;

interface SweepOptions {
  readonly tab: string;
  readonly liveTabs: ReadonlySet<string>;
  /** The keys that this tab needs. */
  readonly using: ReadonlySet<string>;
  readonly removed?: readonly BackupManifest[];
}

/** Backups in the browser's private file system: "{key}.json" beside a folder with the sounds that they share. */
export class BackupStore {
  #lastManifest: Promise<unknown> = Promise.resolve();

  /** Whether all of a sound is there. A full disk leaves files behind that hold nothing. */
  async hasMedia({ key, frames, channels }: BackupMedia): Promise<boolean> {
    try {
      const file = await this.readMedia(key);
      return file.size >= headerBytes + frames * channels * 4;
    } catch {
      return false;
    }
  }

  /** Takes a little of the sound at a time, so that the page and its memory hardly notice. */
  async writeMedia(
    key: string,
    { channels, sampleRate }: { channels: readonly SampleChannel[]; sampleRate: number },
  ): Promise<void> {
    const [{ length: frames }] = channels;
    const pace = createYielder();
    await writeOriginFile(await openFolder('media'), `${key}.wav`, async (file) => {
      await file.write(floatWavHeader(sampleRate, channels.length, frames));
      let samples = channels.map(() => new Float32Array(Math.min(pieceFrames, frames)));
      for (let start = 0; start < frames; start += pieceFrames) {
        const count = Math.min(pieceFrames, frames - start);
        for (const [index, channel] of channels.entries()) channel.read(start, samples[index], 0, count);
        samples = await file.write(samples.map((room) => room.subarray(0, count)));
        await pace();
      }
    });
  }

  async readMedia(key: string): Promise<File> {
    return (await (await openFolder('media')).getFileHandle(`${key}.wav`)).getFile();
  }

  /**
   * Of several with one key, the last one that was asked for stays. With `replaces`, it is written only where there is
   * one: what has expired has lost its sounds.
   */
  writeManifest(manifest: BackupManifest, { replaces = false } = {}): Promise<void> {
    const text = JSON.stringify(manifest);
    const writing = this.#lastManifest.then(async () => {
      if (replaces && !(await this.has(manifest.key))) return;
      await writeOriginFile(await openFolder(), `${manifest.key}.json`, (file) => file.write(text));
    });
    this.#lastManifest = writing.catch(() => {});
    return writing;
  }

  /** All that can be read. Damaged ones are removed. */
  async list(): Promise<BackupManifest[]> {
    const folder = await openFolder();
    const manifests: BackupManifest[] = [];
    for await (const handle of folder.values()) {
      if (handle.kind !== 'file') continue;
      // A crash may have left one that was being written, under a name of its own.
      const isWritten = handle.name.endsWith('.json');
      const manifest = isWritten ? await readManifest(handle as FileSystemFileHandle) : null;
      if (manifest) manifests.push(manifest);
      else await removeOrphan(folder, handle as FileSystemFileHandle);
    }
    return manifests;
  }

  async has(key: string): Promise<boolean> {
    try {
      await (await openFolder()).getFileHandle(`${key}.json`);
      return true;
    } catch {
      return false;
    }
  }

  async remove(key: string): Promise<void> {
    await (await openFolder()).removeEntry(`${key}.json`).catch(() => {});
  }

  /**
   * Removes the sounds that no backup needs any more. What another living tab may be about to use stays; of its own ones,
   * a tab knows which it is using. Recent files stay as well, unless they belonged to the backups in `removed`.
   */
  async sweepMedia(
    manifests: readonly BackupManifest[],
    { tab, liveTabs, using, removed = [] }: SweepOptions,
  ): Promise<void> {
    const used = mediaKeys(manifests);
    const unused = mediaKeys(removed);
    const folder = await openFolder('media');
    for await (const handle of folder.values()) {
      const key = handle.name.replace(/\.wav$/, '');
      const [owner] = key.split('-');
      if (handle.kind !== 'file' || used.has(key) || using.has(key)) continue;
      const isAbandoned = !liveTabs.has(owner);
      if (owner === tab || (isAbandoned && unused.has(key)))
        await folder.removeEntry(handle.name).catch(() => {});
      else if (isAbandoned) await removeOrphan(folder, handle as FileSystemFileHandle);
    }
  }
}

function mediaKeys(manifests: readonly BackupManifest[]): ReadonlySet<string> {
  return new Set(manifests.flatMap(({ media }) => media.map(({ key }) => key)));
}

async function removeOrphan(folder: FileSystemDirectoryHandle, handle: FileSystemFileHandle): Promise<void> {
  if (await isOrphan(handle)) await folder.removeEntry(handle.name).catch(() => {});
}

async function readManifest(handle: FileSystemFileHandle): Promise<BackupManifest | null> {
  try {
    const stored: unknown = JSON.parse(await (await handle.getFile()).text());
    return isBackupManifest(stored) ? stored : null;
  } catch {
    return null;
  }
}
