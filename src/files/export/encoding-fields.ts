import type { AudioDocument } from '../../audio/audio-document';
import { buildButton } from '../../core/ui/button';
import { formatFileSize } from '../../core/ui/byte-size';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { changeFormat, clippingNote, fitDocument } from './export-defaults';
import { type ExportFormatId, getExportFormat } from './export-formats';
import {
  documentSampleType,
  type ExportOptions,
  estimateExportSize,
  type FittedOptions,
  normalizeExportOptions,
} from './export-options';
import type { ExportPrefs } from './export-prefs';
import { buildFormatSelect, buildSettingFields } from './format-field';
import { askExportSampleType } from './sample-type-dialog';
import { sampleTypeSummary } from './sample-type-text';

export interface EncodingContext {
  readonly document: AudioDocument;
  /** The length of the exported range. */
  readonly frames: number;
  /** The peak of the exported range. */
  readonly peak: number;
  readonly last: ExportPrefs;
  readonly writable: ReadonlySet<ExportFormatId>;
  onFormatChange(format: ExportFormatId): void;
}

/** The controls for the format and sample type of a file. `notes` explains what the format can't store. */
export function buildEncodingFields(start: FittedOptions, context: EncodingContext) {
  const { document, frames, peak, last, writable, onFormatChange } = context;
  let { options } = start;
  /** The last choice by hand, with its notes. */
  let setByHand = start;
  const format = buildFormatSelect(writable, options.format);
  const sampleType = buildElement('output');
  const settings = buildElement('div.field');
  const meta = buildCheckBox('Include markers and other metadata', options.meta);
  const size = buildElement('output');
  const notes = buildElement('p.note', { role: 'status' });
  const overs = buildElement('p.note');

  const show = (fitted: FittedOptions) => {
    options = fitted.options;
    if (fitted.notes.length > 0) notes.textContent = fitted.notes.join(' ');
    overs.textContent = clippingNote(peak, options);
    sampleType.textContent = sampleTypeSummary(options);
    size.textContent = formatFileSize(estimateExportSize(options, frames, document.sampleRate));
    setByHand = { options, notes: [notes.textContent] };
  };
  const change = (changes: Partial<ExportOptions>) =>
    show(normalizeExportOptions(options.format, { ...options, ...changes }));
  /** Also rebuilds the settings, since their choices depend on the format and sample rate. */
  const showAll = (fitted: FittedOptions) => {
    notes.textContent = '';
    show(fitted);
    settings.replaceChildren(...buildFormatSettings(options, change));
  };
  showAll(start);

  format.addEventListener('change', () => {
    showAll(changeFormat(document, options, format.value as ExportFormatId, last));
    onFormatChange(options.format);
  });
  meta.box.addEventListener('change', () => change({ meta: meta.box.checked, markers: meta.box.checked }));
  const changeSampleType = async () => {
    const chosen = await askExportSampleType(options, documentSampleType(document));
    if (chosen) showAll(fitDocument(document, options.format, chosen));
  };
  const changeButton = buildButton('Change...', changeSampleType);

  return {
    rows: [
      ['Format:', format],
      ['Sample Type:', sampleType, changeButton],
      ['Format Settings:', settings],
    ] as const,
    meta: meta.el,
    size: buildElement('p', 'Estimated file size: ', size),
    notes,
    overs,
    /** Selects the format of a typed extension. Null: returns to what was set by hand, such as the bitrate. */
    selectFormat(typed: ExportFormatId | null): void {
      const own = setByHand;
      const id = typed && writable.has(typed) ? typed : own.options.format;
      if (id === options.format) return;
      format.value = id;
      showAll(id === own.options.format ? own : changeFormat(document, own.options, id, last));
      setByHand = own;
    },
    get options(): ExportOptions {
      return options;
    },
  };
}

/** The settings of the format, or a description if it has none. */
function buildFormatSettings(
  { format: id, sampleRate, bitDepth, settings }: ExportOptions,
  change: (changes: Partial<ExportOptions>) => void,
): (Element | string)[] {
  const format = getExportFormat(id)!;
  if (format.settings.length === 0)
    return [`Uncompressed, ${bitDepth === 32 ? '32-bit floating point' : 'integer'}`];
  return buildSettingFields(format, sampleRate, settings, (settings) => change({ settings }));
}
