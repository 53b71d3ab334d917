import type { App } from '../../../core/app';
import { pluralize } from '../../../core/pluralize';
import { keepsFilesInBrowser } from '../../../core/storage-place';
import { buildButton } from '../../../core/ui/button';
import { formatFileSize } from '../../../core/ui/byte-size';
import { confirmDialog } from '../../../core/ui/dialog';
import { buildElement } from '../../../core/ui/element';
import type { AutosaveRecord } from '../../../files/autosave/record';
import type { CustomControl } from '../rows';
import { buildDefinitionList } from './facts';

const notReported = 'Not reported by this browser';

/** Shows the storage quota, whether the storage is persistent, and recovery copies of earlier sessions. */
export function renderStorage({ autosave }: App): CustomControl {
  const used = buildElement('span', '…');
  const available = buildElement('span', '…');
  const persistence = buildElement('span', '…');
  const copies = buildElement('span', '…');
  const keep = buildButton('Keep Storage', keepStorage, { hidden: true });
  const remove = buildButton('Delete Recovery Copies...', removeCopies, { disabled: true });

  const findCopies = async (): Promise<AutosaveRecord[]> => (await autosave?.check().catch(() => [])) ?? [];

  async function update(): Promise<void> {
    const { storage } = navigator;
    const [estimate, persistent, records] = await Promise.all([
      storage?.estimate?.().catch(() => null),
      storage?.persisted?.().catch(() => false),
      findCopies(),
    ]);
    used.textContent = estimate ? formatFileSize(estimate.usage ?? 0) : notReported;
    available.textContent = estimate?.quota
      ? formatFileSize(Math.max(0, estimate.quota - (estimate.usage ?? 0)))
      : notReported;
    persistence.textContent = persistent
      ? 'Kept: the browser will not clear it to free space'
      : 'Best effort: the browser may clear it when space runs low';
    keep.hidden = Boolean(persistent) || !storage?.persist;
    copies.textContent = records.length > 0 ? describe(records) : 'None';
    remove.disabled = records.length === 0;
  }

  async function keepStorage(): Promise<void> {
    await navigator.storage.persist().catch(() => false);
    await update();
  }

  async function removeCopies(): Promise<void> {
    const records = await findCopies();
    const { length } = records;
    const message = `Delete ${length} recovery ${length === 1 ? 'copy' : 'copies'} left by earlier sessions? They can no longer be restored afterwards.`;
    const confirmed =
      length > 0 &&
      (await confirmDialog({ title: 'Delete Recovery Copies', message, confirm: 'Delete', danger: true }));
    if (confirmed) {
      await Promise.all(records.map(({ key }) => autosave?.store.remove(key).catch(() => undefined)));
    }
    await update();
  }

  void update();
  const el = buildElement(
    'div',
    buildDefinitionList(
      ['Used:', used],
      ['Available:', available],
      ['Storage:', persistence, keep],
      ['Unrecovered files:', copies, remove],
    ),
    buildElement(
      'p.help',
      keepsFilesInBrowser()
        ? 'Saved files and recovery copies of unsaved ones live in this browser. Downloads go to this device.'
        : 'Recovery copies of unsaved files live in this browser. Saved files live in Ombrix or on this device.',
    ),
  );
  return { el };
}

function describe(records: readonly AutosaveRecord[]): string {
  const samples = records.reduce((sum, { frames, channels }) => sum + frames * channels, 0);
  const size = formatFileSize(samples * Float32Array.BYTES_PER_ELEMENT);
  return `${pluralize(records.length, 'file')} (${size})`;
}
