import type { SampleChannel } from '../../audio/samples';
import { createYielder } from '../../core/yielder';
import { headerBytes } from '../../files/autosave/record';
import { floatWavHeader } from '../../files/formats/wav-file';
import { isOrphan, writeOriginFile } from '../../files/origin/origin-files';
import { openOriginFolder } from '../../files/origin/origin-folder';
import { type BackupManifest, type BackupMedia, isBackupManifest } from './manifest';

const openFolder = (...inside: string[]) => openOriginFolder('quavelle-session-backups', ...inside);

/** Frames written at a time. */
const blockFrames = 2 ** 17;

interface SweepOptions {
  readonly tab: string;
  readonly liveTabs: ReadonlySet<string>;
  /** The keys of audio that this tab needs. */
  readonly keysInUse: ReadonlySet<string>;
  readonly removed?: readonly BackupManifest[];
}

/**
 * Backups in the origin private file system: "{key}.json" for each manifest, and a folder with the audio files that
 * they share.
 */
export class BackupStore {
  #lastManifest: Promise<unknown> = Promise.resolve();

  /** Whether an audio file is complete. A full disk can leave empty files. */
  async hasMedia({ key, frames, channels }: BackupMedia): Promise<boolean> {
    try {
      const file = await this.readMedia(key);
      return file.size >= headerBytes + frames * channels * 4;
    } catch {
      return false;
    }
  }

  /** Writes audio in blocks, which limits the memory and keeps the page responsive. */
  async writeMedia(
    key: string,
    { channels, sampleRate }: { channels: readonly SampleChannel[]; sampleRate: number },
  ): Promise<void> {
    const [{ length: frames }] = channels;
    const pause = createYielder();
    await writeOriginFile(await openFolder('media'), `${key}.wav`, async (file) => {
      await file.write(floatWavHeader(sampleRate, channels.length, frames));
      let samples = channels.map(() => new Float32Array(Math.min(blockFrames, frames)));
      for (let start = 0; start < frames; start += blockFrames) {
        const count = Math.min(blockFrames, frames - start);
        for (const [index, channel] of channels.entries()) channel.read(start, samples[index], 0, count);
        samples = await file.write(samples.map((buffer) => buffer.subarray(0, count)));
        await pause();
      }
    });
  }

  async readMedia(key: string): Promise<File> {
    return (await (await openFolder('media')).getFileHandle(`${key}.wav`)).getFile();
  }

  /**
   * Writes a manifest. Calls are queued, so that the last one wins. With `replaces`, it is only written if one with
   * that key exists: the audio of expired backups is deleted.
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

  /** All valid manifests. Damaged ones are deleted. */
  async list(): Promise<BackupManifest[]> {
    const folder = await openFolder();
    const manifests: BackupManifest[] = [];
    for await (const handle of folder.values()) {
      if (handle.kind !== 'file') continue;
      // A crash can leave a temporary file with another extension.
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
   * Deletes audio that no backup uses. Files of other open tabs are kept, since these may be about to use them, and so
   * are `keysInUse`. Recent files of closed tabs are kept as well, unless they belonged to the backups in `removed`.
   */
  async sweepMedia(
    manifests: readonly BackupManifest[],
    { tab, liveTabs, keysInUse, removed = [] }: SweepOptions,
  ): Promise<void> {
    const used = mediaKeys(manifests);
    const unused = mediaKeys(removed);
    const folder = await openFolder('media');
    for await (const handle of folder.values()) {
      const key = handle.name.replace(/\.wav$/, '');
      const [owner] = key.split('-');
      if (handle.kind !== 'file' || used.has(key) || keysInUse.has(key)) continue;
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
