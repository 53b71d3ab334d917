import type { App } from '../../core/app';
import { formatFileSize } from '../../core/ui/byte-size';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox, buildFields, buildSelect } from '../../core/ui/form';
import type { AudioDocument } from '../../waveform/audio-document';
import { changeFormat, type ExportMode, exportDialogDefaults } from './export-defaults';
import './export-dialog.css';
import { type ExportFormatId, getExportFormat } from './export-formats';
import { sanitizeFileName, withFormatExtension } from './export-names';
import {
  documentSampleType,
  type ExportOptions,
  estimateExportSize,
  type FittedOptions,
  normalizeExportOptions,
} from './export-options';
import { readExportPrefs, rememberExport } from './export-prefs';
import { buildFormatSelect } from './format-field';
import { buildLocationField, type ExportLocation } from './location-field';
import { askExportSampleType } from './sample-type-dialog';
import { sampleTypeSummary } from './sample-type-text';
import { writableFormats } from './writable-formats';

export interface ExportChoice {
  /** With the ending of its format. */
  readonly fileName: string;
  readonly location: ExportLocation;
  readonly options: ExportOptions;
}

export interface ExportDialogOptions {
  mode: ExportMode;
  /** How long the exported part is. */
  frames: number;
  /** In place of the document's name. */
  initialName?: string;
}

const titles: Record<ExportMode, string> = {
  saveAs: 'Save As',
  copy: 'Save a Copy',
  export: 'Export Audio File',
  selection: 'Save Selection As',
  download: 'Download to This Device',
};

/** Asks for the name, the place and the encoding of a file. Resolves to null when cancelled. */
export async function showExportDialog(
  app: App,
  document: AudioDocument,
  { mode, frames, initialName }: ExportDialogOptions,
): Promise<ExportChoice | null> {
  const { prefs } = app;
  const last = readExportPrefs(prefs);
  const writable = await writableFormats();
  const defaults = exportDialogDefaults(document, {
    mode,
    last,
    includeMeta: prefs.get('exportMarkers'),
    canEncode: (id) => writable.has(id),
  });
  let { options } = defaults;

  const error = buildElement('div.dialog-error', { role: 'alert' });
  const showError = (message: string) => {
    error.textContent = message;
  };
  const name = buildElement('input', { type: 'text', spellcheck: false, autocomplete: 'off' });
  name.value = initialName ? withFormatExtension(initialName, options.format) : defaults.name;
  const location = buildLocationField(app, mode === 'download', showError);
  const format = buildFormatSelect(writable, options.format);
  const sampleType = buildElement('output');
  const settings = buildElement('div.field');
  const meta = buildCheckBox('Include markers and other metadata', options.meta);
  const size = buildElement('output');
  const notes = buildElement('p.note', { role: 'status' });

  const show = (fitted: FittedOptions) => {
    options = fitted.options;
    if (fitted.notes.length > 0) notes.textContent = fitted.notes.join(' ');
    sampleType.textContent = sampleTypeSummary(options);
    size.textContent = formatFileSize(estimateExportSize(options, frames, document.sampleRate));
  };
  const change = (changes: Partial<ExportOptions>) =>
    show(normalizeExportOptions(options.format, { ...options, ...changes }));
  const showSettings = () => settings.replaceChildren(...buildFormatSettings(options, change));
  show(defaults);
  showSettings();

  format.addEventListener('change', () => {
    notes.textContent = '';
    show(changeFormat(document, options, format.value as ExportFormatId, last));
    showSettings();
    name.value = withFormatExtension(name.value.trim() || defaults.name, options.format);
  });
  meta.box.addEventListener('change', () => change({ meta: meta.box.checked, markers: meta.box.checked }));
  const changeSampleType = async () => {
    const chosen = await askExportSampleType(options, documentSampleType(document));
    if (!chosen) return;
    notes.textContent = '';
    change(chosen);
    showSettings();
  };

  const confirmed = await showDialog({
    title: titles[mode],
    className: 'export-dialog',
    body: buildElement(
      'div.form.export',
      buildFields(
        ['File Name:', name],
        ['Location:', ...location.controls],
        ['Format:', format],
        [
          'Sample Type:',
          sampleType,
          buildElement('button.button', { type: 'button', onclick: changeSampleType }, 'Change...'),
        ],
        ['Format Settings:', settings],
      ),
      meta.el,
      buildElement('p', 'Estimated file size: ', size),
      buildElement('div.export-messages', notes, error),
    ),
    buttons: [
      { label: 'Cancel', value: null },
      {
        label: { export: 'Export', download: 'Download' }[mode as string] ?? 'Save',
        value: 'ok',
        primary: true,
      },
    ],
    onSubmit() {
      const typed = name.value.trim();
      const valid = sanitizeFileName(typed) !== '' && !/^\.[a-z0-9]*$/i.test(typed);
      showError(valid ? '' : 'Enter a file name.');
      if (!valid) name.focus();
      return valid;
    },
  });
  if (!confirmed) return null;
  rememberExport(prefs, options);
  if (mode !== 'download') prefs.set('exportLocation', location.value.type);
  if (location.value.type === 'ombrix' && location.value.dir) prefs.set('exportFolder', location.value.dir);
  return {
    fileName: withFormatExtension(sanitizeFileName(name.value), options.format),
    location: location.value,
    options,
  };
}

/** One choice a setting of the format, or what there is to say about a format without any. */
function buildFormatSettings(
  { format, sampleRate, bitDepth, settings }: ExportOptions,
  change: (changes: Partial<ExportOptions>) => void,
): (Element | string)[] {
  const all = getExportFormat(format)!.settings;
  if (all.length === 0) return [`Uncompressed, ${bitDepth === 32 ? '32-bit floating point' : 'integer'}`];
  return all.flatMap(({ id, label, options }) => {
    const select = buildSelect(options(sampleRate), settings[id]);
    select.addEventListener('change', () =>
      change({ settings: { ...settings, [id]: Number(select.value) } }),
    );
    select.ariaLabel = `${label}:`;
    return [select.ariaLabel, select];
  });
}
