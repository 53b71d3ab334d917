import { type AudioClipboard, isAudioClipboard } from '../../audio/clipboard';
import { type MixPasteType, mixPasteTypes } from '../../audio/mix-paste';
import type { App } from '../../core/app';
import type { PrefDefaults } from '../../core/pref-defaults';
import { buildButton } from '../../core/ui/button';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import {
  buildCheckBox,
  buildFields,
  buildGroup,
  buildSelect,
  cancelAndOk,
  readNumber,
  SliderField,
} from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import './mix-paste.css';

/** The stored settings of the dialog. Volumes are in percent. */
export interface MixPasteSettings extends Omit<PrefDefaults['mixPasteSettings'], 'type'> {
  type: MixPasteType;
}

export interface MixPasteChoice extends MixPasteSettings {
  source: AudioClipboard | File;
}

/** Asks for the audio to paste and how to mix it. Resolves to null if cancelled. */
export async function askMixPaste(app: App): Promise<MixPasteChoice | null> {
  const last = app.prefs.get('mixPasteSettings');
  const lastType = mixPasteTypes.some(({ id }) => id === last.type) ? last.type : 'overlap';
  const copied = new SliderField('Copied Audio', last.copied, 200, 100);
  const existing = new SliderField('Existing Audio', last.existing, 200, 100);
  const invert = buildCheckBox('Invert Copied Audio', last.invert);
  const crossfade = buildCheckBox('Crossfade', last.crossfade);
  const crossfadeMs = buildNumber('Crossfade in milliseconds', last.crossfadeMs, 1, 5000);
  const loop = buildCheckBox('Loop Paste', last.loop);
  const loops = buildNumber('Times', last.loops, 2, 1000);
  const types = mixPasteTypes.map(({ id, label }) => buildRadio('mix-paste-type', label, id === lastType));
  const source = buildSourceGroup(app);
  const error = buildElement('div.dialog-error', { role: 'alert' });

  const values = (): MixPasteSettings => ({
    type: mixPasteTypes[types.findIndex(({ box }) => box.checked)].id,
    copied: copied.value,
    existing: existing.value,
    invert: invert.box.checked,
    crossfade: crossfade.box.checked,
    crossfadeMs: readNumber(crossfadeMs, last.crossfadeMs),
    loop: loop.box.checked,
    loops: Math.round(readNumber(loops, last.loops)),
  });
  const update = () => {
    existing.disabled = types[0].box.checked;
    crossfadeMs.disabled = !crossfade.box.checked;
    loops.disabled = !loop.box.checked;
  };
  update();

  const confirmed = await showDialog({
    title: 'Mix Paste',
    body: buildElement(
      'div.form.mix-paste',
      { oninput: update },
      buildGroup(
        'Volume',
        buildFields(
          ['Copied Audio:', copied.range, copied.number, '%'],
          ['Existing Audio:', existing.range, existing.number, '%'],
        ),
        invert.el,
        buildElement('div.field.crossfade', crossfade.el, crossfadeMs, buildElement('span.unit', 'ms')),
      ),
      buildGroup('Paste Type', ...types.map(({ el }) => el)),
      source.el,
      buildElement('div.field', loop.el, loops, buildElement('span.unit', 'times')),
      error,
    ),
    buttons: cancelAndOk,
    onSubmit() {
      error.textContent = source.value ? '' : 'Choose a file to paste, or paste from a clipboard.';
      return source.value !== null;
    },
  });
  if (!confirmed) return null;
  app.prefs.set('mixPasteSettings', values());
  return { ...values(), source: source.value! };
}

/** Builds the choice of the source: a clipboard or a file. */
function buildSourceGroup(app: App) {
  const usable = app.clipboards.flatMap((content, i) =>
    isAudioClipboard(content) && content.channels.length > 0 ? [{ content, number: i + 1 }] : [],
  );
  const empty = usable.length === 0;
  const clipboards = buildSelect(
    empty
      ? [[0, 'All clipboards are empty']]
      : usable.map(({ content, number }) => [number, `Clipboard ${number}: ${describe(content)}`]),
    app.clipboardIndex + 1,
  );
  clipboards.ariaLabel = 'Clipboard';
  clipboards.disabled = empty;
  const fromClipboard = buildRadio('mix-paste-source', 'From Clipboard', !empty);
  fromClipboard.box.disabled = empty;
  const fromFile = buildRadio('mix-paste-source', 'From File', empty);
  const fileName = buildElement('input', {
    type: 'text',
    readOnly: true,
    placeholder: 'No file chosen',
    'aria-label': 'File',
  });
  let file: File | null = null;
  const browse = async () => {
    const { files } = app;
    const [picked] = (await files?.pickLocalFiles({ accept: files.audioFileAccept, multiple: false })) ?? [];
    if (!picked) return;
    file = picked;
    fileName.value = picked.name;
    fromFile.box.checked = true;
  };
  return {
    el: buildGroup(
      'Audio Source',
      buildElement('div.source', fromClipboard.el, clipboards),
      buildElement(
        'div.source',
        fromFile.el,
        fileName,
        buildButton('Browse...', browse, { disabled: !app.files }),
      ),
    ),
    get value() {
      if (fromFile.box.checked) return file;
      return usable.find(({ number }) => number === Number(clipboards.value))!.content;
    },
  };
}

function describe({ channels, sampleRate }: AudioClipboard): string {
  const layout = ['mono', 'stereo'][channels.length - 1] ?? `${channels.length} channels`;
  return `${(channels[0].length / sampleRate).toFixed(3)} s, ${layout}`;
}

function buildNumber(label: string, value: number, min: number, max: number): HTMLInputElement {
  return buildNumberField({ value, min, max, step: 1, 'aria-label': label });
}

function buildRadio(name: string, label: string, checked: boolean) {
  const box = buildElement('input', { type: 'radio', name, checked });
  return { el: buildElement('label.check', box, label), box };
}
