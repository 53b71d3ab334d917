import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import type { SessionDocument } from '../../session/document';
import { linkSource } from '../../session/mirrors';
import type { PoolSource } from '../../session/pool';
import { missingSources } from '../missing-sources';
import './link-media.css';

/**
 * Lists the media that could not be found, each with a button that chooses a file for it. Browsers open a file chooser
 * only for a click, so they cannot come one after the other by themselves.
 */
export async function linkMedia(app: App, session: SessionDocument): Promise<void> {
  await showDialog({
    title: 'Link Media',
    initialFocus: 'li button',
    body: buildElement(
      'div.link-media',
      buildElement('p.note', 'These media of the session could not be found. Choose the file for each.'),
      buildElement(
        'ul',
        missingSources(session).map((source) => buildRow(app, session, source)),
      ),
    ),
    buttons: [{ label: 'Done', value: true, primary: true }],
  });
}

function buildRow(app: App, session: SessionDocument, { id, name }: PoolSource): HTMLElement {
  const status = buildElement('span.status', { role: 'status' }, 'Missing');
  const choose = buildElement('button.button', { type: 'button', onclick: () => link() }, 'Choose File...');
  choose.setAttribute('aria-label', `Choose a file for ${name}`);

  async function link(): Promise<void> {
    const files = app.files!;
    const chosen = await files.pickLocalFiles({ accept: files.audioFileAccept, multiple: false });
    const [document] = chosen.length > 0 ? await files.openItems(chosen, { activate: false }) : [];
    if (!(document instanceof AudioDocument)) return;
    await linkSource(session, id, document);
    status.textContent = document.name;
    app.setStatus(`Linked ${name} to ${document.name}`);
  }

  return buildElement('li', buildElement('span.name', { title: name }, name), status, choose);
}
