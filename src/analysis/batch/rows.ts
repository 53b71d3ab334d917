import { buildElement } from '../../core/ui/element';
import { createIcon, type IconName } from '../../core/ui/icons';
import { type BatchItem, type BatchSource, batchStatusLabels } from './items';

const icons: Readonly<Record<BatchSource['type'], IconName>> = {
  doc: 'file-audio',
  range: 'bookmark',
  ombrix: 'cloud',
  local: 'hard-drive',
};

export interface BatchRowProps {
  selected: boolean;
  /** Whether the Tab key reaches the row. */
  inTabOrder: boolean;
  sampleType: string;
  /** The planned name of the exported file. */
  planned: string;
}

export function createBatchRow(
  item: BatchItem,
  { selected, inTabOrder, sampleType, planned }: BatchRowProps,
): HTMLTableRowElement {
  const { name, source, status, progress } = item;
  const text = statusText(item);
  const percent = Math.round(100 * progress);
  const bar =
    status === 'running' &&
    buildElement('progress', { max: 100, value: percent, 'aria-label': `${name} progress` });
  return buildElement(
    'tr',
    { tabindex: inTabOrder ? 0 : -1, 'aria-selected': String(selected) },
    buildElement(
      'td',
      { title: source.type === 'ombrix' ? source.path : name, translate: 'no' },
      createIcon(icons[source.type], 14),
      name,
    ),
    buildElement('td', { title: sampleType }, sampleType),
    buildElement('td', { title: planned, translate: 'no' }, planned),
    buildElement('td', { title: text, dataset: { status } }, bar, text),
  );
}

/** Returns the status, such as "Done: Take.wav", with its message. */
export function statusText({ status, message, output }: BatchItem): string {
  const label = batchStatusLabels[status];
  if (status === 'done' && output) return message ? `${label}: ${output}. ${message}` : `${label}: ${output}`;
  return message && status !== 'running' ? `${label}: ${message}` : label;
}
