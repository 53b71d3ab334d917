import type { AudioDocument } from '../../audio/audio-document';
import { highestPeak } from '../../audio/peaks';
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields } from '../../core/ui/form';
import { buildEncodingFields } from './encoding-fields';
import { type ExportMode, exportDialogDefaults } from './export-defaults';
import './export-dialog.css';
import { formatIdFromFileName } from './export-formats';
import { sanitizeFileName, withFormatExtension } from './export-names';
import { type ExportOptions, normalizeExportOptions } from './export-options';
import { readExportPrefs, rememberExport } from './export-prefs';
import { buildLocationField, type ExportLocation, rememberLocation } from './location-field';
import { buildRackNote } from './rack-note';
import { writableFormats } from './writable-formats';

export interface ExportChoice {
  /** With the extension of its format. */
  readonly fileName: string;
  readonly location: ExportLocation;
  readonly options: ExportOptions;
}

export interface ExportDialogOptions {
  mode: ExportMode;
  /** The start of the exported range. Default: 0. */
  start?: number;
  frames: number;
  /** The last input, if it could not be used. */
  previous?: ExportChoice | null;
}

const wording: Record<ExportMode, readonly [title: string, action: string]> = {
  saveAs: ['Save As', 'Save'],
  copy: ['Save a Copy', 'Save'],
  export: ['Export Audio File', 'Export'],
  selection: ['Save Selection As', 'Save'],
  download: ['Download to This Device', 'Download'],
};

/** Asks for the name, location and encoding of a file. Null: cancelled. */
export async function showExportDialog(
  app: App,
  document: AudioDocument,
  { mode, start: from = 0, frames, previous }: ExportDialogOptions,
): Promise<ExportChoice | null> {
  const { prefs } = app;
  const last = readExportPrefs(prefs);
  const writable = await writableFormats();
  const start = previous
    ? { name: previous.fileName, ...normalizeExportOptions(previous.options.format, previous.options) }
    : exportDialogDefaults(document, {
        mode,
        last,
        includeMeta: prefs.get('exportMarkers'),
        canEncode: (format) => writable.has(format),
      });

  const name = buildElement('input', {
    type: 'text',
    value: start.name,
    spellcheck: false,
    autocomplete: 'off',
  });
  const error = buildElement('div.dialog-error', { role: 'alert' });
  const showError = (message: string) => {
    error.textContent = message;
  };
  const location = buildLocationField(app, mode, showError);
  const encoding = buildEncodingFields(start, {
    document,
    frames,
    peak: highestPeak(document.state.channels, from, from + frames),
    last,
    writable,
    onFormatChange(format) {
      name.value = withFormatExtension(name.value.trim() || start.name, format);
    },
  });

  name.addEventListener('input', () => encoding.selectFormat(formatIdFromFileName(name.value.trim())));

  const [title, action] = wording[mode];
  const confirmed = await showDialog({
    title,
    className: 'export-dialog',
    body: buildElement(
      'div.form.export',
      buildFields(['File Name:', name], ['Location:', ...location.controls], ...encoding.rows),
      encoding.meta,
      document.exportNote !== '' && buildElement('p.note', document.exportNote),
      buildRackNote(document),
      encoding.size,
      buildElement('div.export-messages', encoding.notes, encoding.overs, error),
    ),
    buttons: [
      { label: 'Cancel', value: null },
      { label: action, value: 'ok', primary: true },
    ],
    onSubmit() {
      const named = sanitizeFileName(name.value) !== '' && !/^\s*\.[a-z0-9]*\s*$/i.test(name.value);
      showError(named ? '' : 'Enter a file name.');
      if (!named) name.focus();
      return named;
    },
  });
  if (!confirmed) return null;

  const { options } = encoding;
  const place = location.value;
  rememberExport(prefs, options);
  rememberLocation(app, mode, place);
  const fileName = withFormatExtension(sanitizeFileName(name.value), options.format);
  return { fileName, location: place, options };
}
