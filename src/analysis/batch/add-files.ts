import { openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { failureText } from '../../core/failure-text';
import { fileExtension } from '../../core/file-names';
import { type LocalItem, resolveDroppedItems } from '../../files/media/local-folders';
import { mediaItemsMime, readReferences } from '../../files/media/media-items';
import { openDialogAccept, pickLocalFiles } from '../../files/pick-files';
import { ensureSignedIn, isFolderItem, pickCloudFiles } from '../../files/sdk';
import type { CloudItem } from '../../host/sdk';
import type { BatchSource } from './items';

type Add = (sources: readonly BatchSource[]) => void;

export function addOpenFiles(app: App, add: Add): void {
  const docs = openAudioDocuments(app);
  if (docs.length === 0) app.notify('There are no open audio files.');
  else add(docs.map((doc) => ({ type: 'doc', doc })));
}

export async function addLocalFiles(add: Add): Promise<void> {
  const files = await pickLocalFiles({ accept: openDialogAccept(), multiple: true });
  add(files.filter(isNotSession).map(fromFile));
}

export async function addStoredFiles(app: App, add: Add): Promise<void> {
  if (!(await ensureSignedIn())) return;
  try {
    const items = await pickCloudFiles({ accept: openDialogAccept() });
    const files = items.filter((item) => item instanceof File || !isFolderItem(item)).filter(isNotSession);
    add(files.map((item) => (item instanceof File ? fromFile(item) : fromStored(item))));
  } catch (error) {
    app.notify(failureText(error, 'Could not open the Ombrix file picker.'), { error: true });
  }
}

/** Accepts files, and items of the Media Browser, that are dropped on an element. */
export function acceptDrops(el: HTMLElement, add: Add): void {
  const hasFiles = ({ dataTransfer }: DragEvent) =>
    dataTransfer?.types.some((type) => type === 'Files' || type === mediaItemsMime);
  const highlight = (on: boolean) => el.classList.toggle('drop-target', on);
  el.addEventListener('dragover', (event) => {
    if (!hasFiles(event)) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = 'copy';
    highlight(true);
  });
  // Hides the window's hint that dropped files are opened.
  el.addEventListener('dragenter', (event) => hasFiles(event) && event.stopPropagation());
  el.addEventListener('dragleave', (event) => {
    if (!hasFiles(event)) return;
    event.stopPropagation();
    if (!el.contains(event.relatedTarget as Node | null)) highlight(false);
  });
  el.addEventListener('drop', (event) => {
    highlight(false);
    const { dataTransfer } = event;
    if (!dataTransfer || !hasFiles(event)) return;
    event.preventDefault();
    if (dataTransfer.types.includes(mediaItemsMime)) {
      void addMediaItems(readReferences(event), add);
    } else {
      add([...dataTransfer.files].map(fromFile));
    }
  });
}

async function addMediaItems(references: readonly Partial<LocalItem>[], add: Add): Promise<void> {
  const items = references.filter((item) => item.path && !isFolderItem(item));
  const [local, stored] = [items.filter((item) => item.local), items.filter((item) => !item.local)];
  if (stored.length > 0) add(stored.map(fromStored));
  if (local.length > 0) add(((await resolveDroppedItems(local)) as File[]).map(fromFile));
}

function fromFile(file: File): BatchSource {
  return { type: 'local', file };
}

function fromStored(item: Partial<CloudItem>): BatchSource {
  return { type: 'ombrix', path: item.path!, item };
}

function isNotSession({ name }: { name: string }): boolean {
  return fileExtension(name) !== 'qvsx';
}
