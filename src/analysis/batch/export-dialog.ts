import { ditherChoices } from '../../audio/quantizer';
import { commonSampleRates } from '../../audio/sample-rates';
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../../core/ui/form';
import type { BatchExportSettings } from '../../files/export/batch-settings';
import '../../files/export/export-dialog.css';
import { type ExportFormat, getExportFormat } from '../../files/export/export-formats';
import { nearestValue, needsDither } from '../../files/export/export-options';
import { buildFormatSelect, buildSettingFields } from '../../files/export/format-field';
import { buildFolderLine, storageLabel } from '../../files/export/location-field';
import { bitDepthLabel } from '../../files/export/sample-type-text';
import { writableFormats } from '../../files/export/writable-formats';
import { ombrixSdk } from '../../files/sdk';
import { outputBaseName } from './output-names';

export interface BatchExportDialogOptions {
  title?: string;
  /** The base name of the example that shows how files are named. */
  example?: string;
  /** The sample rate of the files. Formats that don't support all rates offer the nearest one. */
  sourceRate?: number;
}

type Choices = readonly (readonly [value: string | number, label: string])[];

/** Opens the dialog for the format, the names and the location of exported files. Resolves to null when cancelled. */
export async function editBatchExportSettings(
  app: App,
  current: BatchExportSettings,
  {
    title = 'Batch Export Settings',
    example = 'Interview',
    sourceRate = 48000,
  }: BatchExportDialogOptions = {},
): Promise<Omit<BatchExportSettings, 'favorite'> | null> {
  /** The chosen values. They survive a format that doesn't support them. */
  let { sampleRate, bitDepth, settings } = current;
  const format = buildFormatSelect(await writableFormats(), current.format);
  const rate = buildElement('select', {
    onchange() {
      sampleRate = rate.value === 'source' ? 'source' : Number(rate.value);
      update();
    },
  });
  const depth = buildElement('select', {
    onchange() {
      bitDepth = Number(depth.value);
      update();
    },
  });
  const channels = buildSelect(
    [
      ['source', 'Same as source'],
      [1, 'Mono'],
      [2, 'Stereo'],
    ],
    current.channels,
  );
  const dither = buildSelect(
    ditherChoices.map(({ id, label }) => [id, label]),
    current.dither,
  );
  const formatSettings = buildElement('div.field');
  const nameField = (value: string) =>
    buildElement('input', { type: 'text', value, spellcheck: false, autocomplete: 'off', oninput: update });
  const prefix = nameField(current.prefix);
  const suffix = nameField(current.suffix);
  const hasStorage = ombrixSdk() !== null;
  const location = buildSelect(
    [
      ['ombrix', hasStorage ? storageLabel() : 'Ombrix folder (not available)'],
      ['download', 'Download (ZIP for several files)'],
    ],
    hasStorage ? current.location : 'download',
  );
  location.options[0].disabled = !hasStorage;
  const folder = buildFolderLine(current.dir, (message) => message && app.notify(message, { error: true }));
  const collision = buildSelect(
    [
      ['rename', 'Add a number to the name'],
      ['overwrite', 'Replace the existing file'],
    ],
    current.collision,
  );
  const exampleLine = buildElement('p.note');

  const rows = {
    format: buildRow('Format:', format),
    rate: buildRow('Sample Rate:', rate),
    channels: buildRow('Channels:', channels),
    depth: buildRow('Bit Depth:', depth),
    dither: buildRow('Dither:', dither),
    settings: buildRow('Format Settings:', formatSettings),
    prefix: buildRow('Name Prefix:', prefix),
    suffix: buildRow('Name Suffix:', suffix),
    location: buildRow('Location:', location, folder.el),
    collision: buildRow('If a file exists:', collision),
  };

  function update(): void {
    const chosen = getExportFormat(format.value)!;
    const { bitDepths } = chosen;
    fillRates(rate, chosen, sampleRate, sourceRate);
    rows.depth.show(Boolean(bitDepths));
    if (bitDepths) {
      const fallback = bitDepths.includes(24) ? 24 : Math.max(...bitDepths);
      const offered = bitDepths.map((bits) => [bits, bitDepthLabel(bits)] as const);
      fill(depth, offered, bitDepths.includes(bitDepth) ? bitDepth : fallback);
    }
    rows.dither.show(needsDither({ format: chosen.id, bitDepth: Number(depth.value) || 16 }));
    rows.settings.show(chosen.settings.length > 0);
    formatSettings.replaceChildren(
      ...buildSettingFields(chosen, Number(rate.value) || sourceRate, settings, (changed) => {
        settings = changed;
      }),
    );
    const toFolder = location.value === 'ombrix';
    folder.el.hidden = !toFolder;
    rows.collision.show(toFolder);
    const naming = { prefix: prefix.value, suffix: suffix.value, format: chosen.id };
    exampleLine.textContent = `Example: ${outputBaseName(example, naming)}`;
  }

  format.addEventListener('change', update);
  location.addEventListener('change', update);
  update();
  const confirmed = await showDialog({
    title,
    className: 'export-dialog',
    body: buildElement(
      'div.form.export',
      buildElement(
        'div.fields',
        Object.values(rows).map(({ parts }) => parts),
      ),
      exampleLine,
    ),
    buttons: cancelAndOk,
  });
  if (!confirmed) return null;
  const chosen = getExportFormat(format.value)!;
  return {
    format: chosen.id,
    sampleRate: rate.value === 'source' ? 'source' : Number(rate.value),
    channels: channels.value === 'source' ? 'source' : Number(channels.value),
    bitDepth: chosen.bitDepths ? Number(depth.value) : current.bitDepth,
    dither: dither.value as BatchExportSettings['dither'],
    settings,
    prefix: prefix.value,
    suffix: suffix.value,
    location: location.value as BatchExportSettings['location'],
    dir: folder.path,
    collision: collision.value as BatchExportSettings['collision'],
  };
}

/** A label and its control that can both be hidden. */
function buildRow(label: string, ...controls: Element[]) {
  const parts = [...buildFields([label, ...controls]).children] as HTMLElement[];
  return {
    parts,
    show(visible: boolean) {
      for (const part of parts) part.hidden = !visible;
    },
  };
}

function fillRates(
  select: HTMLSelectElement,
  { rates }: ExportFormat,
  wanted: number | 'source',
  sourceRate: number,
): void {
  const offered = (rates ?? commonSampleRates).map((hertz) => [hertz, `${hertz} Hz`] as const);
  if (rates) fill(select, offered, nearestValue(rates, wanted === 'source' ? sourceRate : wanted));
  else fill(select, [['source', 'Same as source'], ...offered], wanted);
}

/** Replaces the options of a select. If `wanted` is not among them, the first one is selected. */
function fill(select: HTMLSelectElement, choices: Choices, wanted: string | number): void {
  select.replaceChildren(...buildSelect<string | number>(choices).options);
  select.value = String(wanted);
  if (select.selectedIndex < 0) select.selectedIndex = 0;
}
