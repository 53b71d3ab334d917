import { UserError } from '../../core/command';
import { readZip, writeZip, type ZipEntry } from '../../files/formats/zip';
import type { FileOpener } from '../../files/open';
import type { SessionDocument } from '../../session/document';
import { serializeSession } from '../../session/format';
import { sessionFileName } from '../../session/media-names';
import { loadSession } from './load';
import { encodeMedia } from './media-file';

/** A session with all its media in one file, for those without a storage and for others to open. */
export async function buildSessionZip(session: SessionDocument): Promise<Blob> {
  const { text, media, video } = serializeSession(session, { embedVideo: true });
  const entries: ZipEntry[] = [{ name: sessionFileName(session.name), data: new Blob([text]) }];
  for (const item of media) {
    if (item.channels.length > 0) entries.push({ name: item.file, data: await encodeMedia(item) });
  }
  if (video?.blob) entries.push({ name: video.file, data: video.blob });
  return writeZip(entries);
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
