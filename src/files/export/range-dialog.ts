import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { type Marker, markerEnd } from '../../core/documents/markers';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildSelect } from '../../core/ui/form';
import { appFolderName, ombrixSdk } from '../sdk';
import type { BatchExportSettings } from './batch-settings';
import type { ExportFormatId } from './export-formats';
import { stripAudioExtension } from './export-names';
import { buildFormatSelect } from './format-field';
import { storageLabel } from './location-field';
import { buildRackNote } from './rack-note';
import './range-dialog.css';
import type { RangeNaming } from './range-names';
import { writableFormats } from './writable-formats';

export interface RangeChoice extends RangeNaming {
  readonly ranges: readonly Marker[];
  readonly location: BatchExportSettings['location'];
}

/** Asks which ranges to export, and how. Null: cancelled. */
export async function askRanges(
  app: App,
  document: AudioDocument,
  ranges: readonly Marker[],
  selected: ReadonlySet<string>,
  last: BatchExportSettings,
): Promise<RangeChoice | null> {
  const someSelected = ranges.some(({ id }) => selected.has(id));
  const rows = ranges.map((range, index) => {
    const box = buildElement('input', { type: 'checkbox', checked: !someSelected || selected.has(range.id) });
    const times = [range.start, markerEnd(range)].map((frame) => app.formatTime(frame, document.sampleRate));
    const el = buildElement(
      'label.check',
      box,
      buildElement('span.name', range.name || `Range ${index + 1}`),
      buildElement('span.unit', times.join(' – ')),
    );
    return { el, box, range };
  });
  const checked = () => rows.filter(({ box }) => box.checked).map(({ range }) => range);

  const format = buildFormatSelect(await writableFormats(), last.format);
  const naming = buildSelect([
    ['name', 'Marker names'],
    ['prefix', 'Prefix and number'],
  ]);
  const prefix = buildElement('input', {
    type: 'text',
    value: stripAudioExtension(document.name),
    disabled: true,
  });
  naming.addEventListener('input', () => {
    prefix.disabled = naming.value !== 'prefix';
  });
  const hasStorage = ombrixSdk() !== null;
  const location = buildSelect(
    [
      ['ombrix', `${storageLabel()} (${hasStorage ? `~/${appFolderName}` : 'not available'})`],
      ['download', 'Download (ZIP for several files)'],
    ],
    hasStorage ? last.location : 'download',
  );
  location.options[0].disabled = !hasStorage;

  const answer = showDialog({
    title: 'Export Audio within Range Markers',
    body: buildElement(
      'div.form',
      buildElement('p.note', 'Each checked range is saved as its own file.'),
      buildElement(
        'div.range-list',
        rows.map(({ el }) => el),
      ),
      buildFields(['Format:', format], ['File Names:', naming], ['Prefix:', prefix], ['Location:', location]),
      buildRackNote(document),
    ),
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'Export', value: true, primary: true },
    ],
    onSubmit() {
      if (checked().length > 0) return true;
      app.notify('Check at least one range.', { error: true });
      return false;
    },
  });
  // The first preselected range may be far down in a long list.
  rows.find(({ box }) => box.checked)?.el.scrollIntoView({ block: 'nearest' });
  if (!(await answer)) return null;
  return {
    ranges: checked(),
    naming: naming.value as RangeNaming['naming'],
    prefix: prefix.value.trim(),
    format: format.value as ExportFormatId,
    location: location.value as BatchExportSettings['location'],
  };
}
