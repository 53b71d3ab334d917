import type { App } from '../../core/app';
import { pluralize } from '../../core/pluralize';
import { downloadBlob } from '../../files/download';
import { encodeAudio } from '../../files/export/encode-audio';
import { runFileTask } from '../../files/file-task';
import { writeZip, type ZipEntry } from '../../files/formats/zip';
import type { SessionDocument } from '../../session/document';
import { interchangeFileNames, interchangeTimebase, writeInterchangeXml } from '../../session/interchange';
import { sessionBaseName, sessionFileName } from '../../session/media-names';
import { clipsToRender } from '../../session-work/renders/mixdown';
import { confirmOfflineClips } from '../missing-sources';

/** Exports a session for other editors: an XML list of its clips, and their audio as 24-bit files. */
export async function exportInterchange(app: App, session: SessionDocument): Promise<void> {
  await session.whenSettled();
  if (!(await confirmOfflineClips(clipsToRender(app, session).offline))) return;
  const { state, pool, sampleRate } = session;
  // A slash in the name would put the list into a folder, without its audio.
  const name = sessionBaseName(sessionFileName(session.name));
  const files = interchangeFileNames(state, pool);
  const timebase = interchangeTimebase(app.prefs.get('timeFormat'));
  const xml = writeInterchangeXml(state, pool, { name, files, timebase });
  const format = { format: 'wav', sampleRate, bitDepth: 24, dither: 'none', settings: {} } as const;
  const archive = await runFileTask('Exporting Interchange XML', async (report, signal) => {
    const entries: ZipEntry[] = [{ name: `${name}.xml`, data: new Blob([xml]) }];
    for (const [id, file] of files) {
      const { channels } = pool.get(id)!;
      const options = { ...format, channels: channels.length, markers: false, meta: false };
      entries.push({ name: file, data: await encodeAudio({ channels, sampleRate }, options, { signal }) });
      report((entries.length - 1) / files.size);
    }
    return writeZip(entries);
  });
  if (!archive) return;
  await downloadBlob(archive, `${name} Interchange.zip`);
  app.setStatus(`Exported ${name}.xml with ${pluralize(files.size, 'media file')}`);
}
