import { UserError } from '../../core/command';
import { findFileByName } from '../../core/file-names';
import type { EncodeControls } from '../../files/export/encode-audio';
import {
  type ArchivedFile,
  extractFile,
  listZip,
  matchesChecksum,
  writeZip,
  type ZipEntry,
} from '../../files/formats/zip';
import type { FileOpener } from '../../files/open';
import type { SessionDocument } from '../../session/document';
import { serializeSession } from '../../session/format';
import { sessionFileName } from '../../session/media-names';
import { loadSession } from './load';
import { encodeMedia } from './media-file';

/** Encoding as a fraction of the total progress. */
const encodedShare = 0.6;

/** Packs a session and all its media into one file, for sharing, or if there is no storage. */
export async function buildSessionZip(
  session: SessionDocument,
  { onProgress = () => {}, signal }: EncodeControls = {},
): Promise<Blob> {
  const { text, media, video } = serializeSession(session, { embedVideo: true, shareFiles: true });
  const entries: ZipEntry[] = [{ name: sessionFileName(session.name), data: new Blob([text]) }];
  const available = media.filter(({ channels }) => channels.length > 0);
  for (const [index, item] of available.entries()) {
    const report = (fraction: number) => onProgress((encodedShare * (index + fraction)) / available.length);
    const data = await encodeMedia(item, { onProgress: report, signal });
    entries.push({ name: item.file, data });
  }
  if (video?.blob) entries.push({ name: video.file, data: video.blob });
  const report = (fraction: number) => onProgress(encodedShare + (1 - encodedShare) * fraction);
  return writeZip(entries, { onProgress: report, signal });
}

export const openSessionArchive: FileOpener = async (app, file, name) => {
  const packedFiles = await listZip(file).catch(() => []);
  const files = [...new Map(packedFiles.map((packed) => [packed.name, packed])).values()];
  const sessions = files.filter((packed) => /\.qvsx$/i.test(packed.name));
  const session = sessions.find((packed) => !packed.name.includes('/'));
  if (!session) throw new UserError(explainMissing(name, sessions.length > 0));
  const unpack = async (packed: ArchivedFile) => {
    const { isCompressed, name: path } = packed;
    if (isCompressed) {
      app.notify(compressedText(path), { error: true });
      return null;
    }
    const data = await extractFile(file, packed);
    if (!(await matchesChecksum(data, packed)))
      app.notify(`"${path}" is damaged. Listen to it before you rely on it.`, { error: true });
    return data;
  };
  if (session.isCompressed) throw new UserError(compressedText(name));
  return loadSession(app, {
    text: await (await unpack(session))!.text(),
    name: session.name,
    source: { type: 'local' },
    async findMedia({ file: path = '' }) {
      const packed = findFileByName(files, path);
      return packed ? unpack(packed) : null;
    },
  });
};

/**
 * The way to open an archive that was packed by another program. Most compress the files in it, and the built-in tools
 * of operating systems can't turn that off.
 */
const unpackHint =
  'Unpack the archive, open the session file, and choose Clip > Link Media to find its sounds.';

function compressedText(name: string): string {
  return `"${name}" is compressed. ${unpackHint}`;
}

function explainMissing(name: string, isInFolder: boolean): string {
  return isInFolder
    ? `The session in "${name}" lies in a folder. ${unpackHint}`
    : `"${name}" is not a Quavelle session archive.`;
}
