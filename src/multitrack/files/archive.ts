import { UserError } from '../../core/command';
import type { EncodeControls } from '../../files/export/encode-audio';
import { readZip, writeZip, type ZipEntry } from '../../files/formats/zip';
import type { FileOpener } from '../../files/open';
import type { SessionDocument } from '../../session/document';
import { serializeSession } from '../../session/format';
import { sessionFileName } from '../../session/media-names';
import { loadSession } from './load';
import { encodeMedia } from './media-file';

/** The share of the work that is done once all media are encoded. */
const encodedShare = 0.6;

/** A session with all its media in one file, for those without a storage and for others to open. */
export async function buildSessionZip(
  session: SessionDocument,
  { onProgress = () => {}, signal }: EncodeControls = {},
): Promise<Blob> {
  const { text, media, video } = serializeSession(session, { embedVideo: true, shareFiles: true });
  const entries: ZipEntry[] = [{ name: sessionFileName(session.name), data: new Blob([text]) }];
  const there = media.filter(({ channels }) => channels.length > 0);
  for (const [index, item] of there.entries()) {
    const report = (fraction: number) => onProgress((encodedShare * (index + fraction)) / there.length);
    const data = await encodeMedia(item, { onProgress: report, signal });
    entries.push({ name: item.file, data });
  }
  if (video?.blob) entries.push({ name: video.file, data: video.blob });
  const report = (fraction: number) => onProgress(encodedShare + (1 - encodedShare) * fraction);
  return writeZip(entries, { onProgress: report, signal });
}

export const openSessionArchive: FileOpener = async (app, file, name) => {
  const files = await readZip(file).catch(() => new Map<string, Blob>());
  const session = [...files.keys()].find((entry) => /^[^/]+\.qvsx$/i.test(entry));
  if (!session) throw new UserError(`"${name}" is not a Quavelle session archive.`);
  return loadSession(app, {
    text: await files.get(session)!.text(),
    name: session,
    source: { type: 'local' },
    findMedia: async ({ file: path }) => files.get(path ?? '') ?? null,
  });
};
