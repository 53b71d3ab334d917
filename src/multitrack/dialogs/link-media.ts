import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { findFileByName, normalizeForSearch, stripExtension } from '../../core/file-names';
import { buildButton } from '../../core/ui/button';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import type { SessionDocument } from '../../session/document';
import { linkSource } from '../../session-work/media/linked-sources';
import { missingSources } from '../missing-sources';
import './link-media.css';

/**
 * Lists the missing media, with a button each that opens a file chooser. Browsers only open a file chooser after a
 * click, so there can't be one after the other. If users select several files in one chooser, they are matched by name.
 */
export async function linkMedia(app: App, session: SessionDocument): Promise<void> {
  const files = app.files!;
  const sources = missingSources(session);
  const stems = sources.map(({ name }) => normalizedStem(name));
  const rows = sources.map(({ id, name: sourceName, missing }, index) => {
    // If several takes have the same name, the unique name of the stored file is shown.
    const isUnique = stems.indexOf(stems[index]) === stems.lastIndexOf(stems[index]);
    const storedName = missing?.file.split('/').at(-1) ?? sourceName;
    const name = isUnique ? sourceName : storedName;
    const status = buildElement('span.status', { role: 'status' }, 'Missing');
    const choose = buildButton('Choose File...', () => pick(id));
    choose.setAttribute('aria-label', `Choose a file for ${name}`);
    const find = (chosen: readonly File[]) => findFileByName(chosen, storedName) ?? findNamed(chosen, name);
    return { id, name, find, status, choose };
  });

  async function pick(sourceId: string): Promise<void> {
    const chosen = await files.pickLocalFiles({ accept: files.audioFileAccept });
    const found = rows.flatMap((row) => {
      // A single file is linked whatever its name.
      const file = chosen.length === 1 ? row.id === sourceId && chosen[0] : row.find(chosen);
      return file ? [{ ...row, file }] : [];
    });
    if (chosen.length > 0 && found.length === 0)
      app.notify(
        'None of these files is named like a missing one. To link a file of another name, choose it alone.',
      );
    for (const { id, name, status, file } of found) {
      const [document] = await files.openItems([file], { activate: false });
      if (!(document instanceof AudioDocument)) continue;
      await linkSource(session, id, document);
      status.translate = false;
      status.textContent = document.name;
      app.setStatus(`Linked ${name} to ${document.name}`);
    }
  }

  await showDialog({
    title: 'Link Media',
    initialFocus: 'li button',
    body: buildElement(
      'div.link-media',
      buildElement(
        'p.note',
        'These media of the session could not be found. Choose the file for each, or several at once: they are told apart by their names.',
      ),
      buildElement(
        'ul',
        rows.map(({ name, status, choose }) =>
          buildElement(
            'li',
            buildElement('span.name', { title: name, translate: 'no' }, name),
            status,
            choose,
          ),
        ),
      ),
    ),
    buttons: [{ label: 'Done', value: true, primary: true }],
  });
}

/** Finds a file by its name without the extension, since sessions store all media as WAV files. */
function findNamed(files: readonly File[], name: string): File | undefined {
  return files.find((file) => normalizedStem(file.name) === normalizedStem(name));
}

function normalizedStem(name: string): string {
  return normalizeForSearch(stripExtension(name));
}
