/*
 * Asks how to convert a file's sample type, with one form section each for rate, channels and bit
 * depth, and a row of presets above them. Each section keeps its state in its own form fields and
 * offers `value` to read them and `show` to fill them from a preset. Input in the form runs one
 * `update`, which brings the preset row, the optional parts and the summary line in step with the
 * fields. Confirming stores the dither and resampling settings for the next time and returns the
 * merged values.
 */
import type { AudioDocument } from '../../audio/audio-document';
import { type Dither, ditherChoices } from '../../audio/quantizer';
import { checkSampleRate } from '../../audio/sample-rates';
import { type ConversionOptions, type ConversionTarget, sampleTypeText } from '../../audio/sample-type';
import { bitDepthChoices, channelChoices, sourceBitDepth } from '../../audio/sample-type-choices';
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import {
  buildAdvanced,
  buildCheckBox,
  buildFields,
  buildGroup,
  buildSelect,
  cancelAndOk,
  readNumber,
  SliderField,
} from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import { builtInPresets, findPreset, readPresets, type SampleTypePreset } from '../sample-type-presets';
import { buildPresetRow } from './preset-row';
import { buildRateField } from './rate-field';

export interface SampleTypeChoice extends ConversionOptions {
  dither: Dither;
  /** The quality of resampling, 0 to 100. */
  quality: number;
  /** Whether to filter out frequencies above the lower Nyquist frequency, which would alias. */
  filter: boolean;
}

/** Asks for the new sample type. Resolves to null if cancelled. */
export async function askSampleType(app: App, document: AudioDocument): Promise<SampleTypeChoice | null> {
  const { sampleRate, channelCount } = document;
  const source: ConversionTarget = {
    rate: sampleRate,
    channels: channelCount,
    bits: sourceBitDepth(document),
  };
  const rate = buildRateSection(app, source);
  const channels = buildChannelSection(source);
  const depth = buildDepthSection(app, source);
  const status = buildElement('output');
  const error = buildElement('div.dialog-error', { role: 'alert' });

  // Reads the fields afresh on each call. The three sections share no keys, so the order of the
  // spreads does not matter.
  const choice = (): SampleTypeChoice => ({ ...rate.value, ...channels.value, ...depth.value });
  const presets = buildPresetRow<SampleTypePreset>({
    builtIn: builtInPresets,
    read: () => readPresets(app.prefs.get('convertPresets')),
    // Saving or deleting a preset reaches the preferences at once and stays even if the dialog is
    // then cancelled.
    store: (changed) => app.prefs.set('convertPresets', changed),
    // The mix levels are left out, so a saved preset holds none.
    current() {
      const { mix: _, ...type } = choice();
      return { name: sampleTypeText(type), ...type };
    },
    find: (listed) => findPreset(listed, choice(), source),
    // Setting fields from code fires no input event, so the update has to be called here.
    choose(preset) {
      rate.show(preset);
      channels.show(preset);
      depth.show(preset);
      update();
    },
  });
  const update = () => {
    const chosen = choice();
    presets.update();
    channels.update();
    depth.update();
    // An empty rate field reads as NaN, which shows as a question mark instead of a sample type.
    const target = Number.isNaN(chosen.rate) ? '?' : sampleTypeText(chosen);
    status.textContent = `${sampleTypeText(source)}  →  ${target}`;
  };
  // Needed once before any input, to fill the preset list and to hide the parts that do not apply
  // to the source.
  update();

  const confirmed = await showDialog({
    title: 'Convert Sample Type',
    body: buildElement(
      'div.form',
      { oninput: update },
      presets.el,
      rate.el,
      channels.el,
      depth.el,
      status,
      error,
    ),
    buttons: cancelAndOk,
    initialFocus: '.number-field',
    // An empty message lets the form through. Other text appears in the alert and makes this
    // return false.
    onSubmit() {
      error.textContent = checkSampleRate(rate.value.rate);
      return !error.textContent;
    },
  });
  if (!confirmed) return null;
  const chosen = choice();
  app.prefs.set('convertDither', chosen.dither);
  app.prefs.set('convertSrc', { quality: chosen.quality, filter: chosen.filter });
  return chosen;
}

function buildRateSection({ prefs }: App, source: ConversionTarget) {
  // Until a conversion has been confirmed, the separate quality and filter preferences supply the
  // starting values.
  const last = prefs.get('convertSrc') ?? {
    quality: prefs.get('srcQuality'),
    filter: prefs.get('srcFilter'),
  };
  const [rate, suggestions] = buildRateField(source.rate);
  const quality = new SliderField('Quality', last.quality, 100, 50);
  const filter = buildCheckBox('Pre/Post Filter', last.filter);
  return {
    el: buildGroup(
      'Sample Rate Conversion',
      buildFields(['Sample Rate:', rate, suggestions, 'Hz']),
      buildAdvanced(
        buildFields(['Quality:', quality.range, quality.number, '%']),
        filter.el,
        buildNote(
          'Higher quality uses a longer filter and takes longer. The pre/post filter keeps the top of the band from folding back as aliasing.',
        ),
      ),
    ),
    // The rate is rounded here, so the check on submit sees the same whole number that is
    // returned: 44100.4 counts as 44100.
    get value() {
      return { rate: Math.round(rate.valueAsNumber), quality: quality.value, filter: filter.box.checked };
    },
    // A preset without a rate means the rate of the source, while a missing quality or filter
    // keeps what the form shows. `??` lets a quality of 0 and a filter of false through as real
    // values.
    show(preset: SampleTypePreset) {
      rate.value = String(preset.rate ?? source.rate);
      quality.value = preset.quality ?? quality.value;
      filter.box.checked = preset.filter ?? filter.box.checked;
    },
  };
}

function buildChannelSection(source: ConversionTarget) {
  const surround = source.channels > 2;
  // A file with 6 channels, for example, gets "6 Channels" as an extra choice, so that the
  // selection can show its own count.
  const choices = surround
    ? [...channelChoices, [source.channels, `${source.channels} Channels`] as const]
    : channelChoices;
  const select = buildSelect(choices, source.channels);
  const [left, right] = ['Left', 'Right'].map(() => buildNumberField({ min: 0, max: 200 }));
  const note = buildNote('');
  const mix = buildAdvanced(buildFields(['Left Mix:', left, '%'], ['Right Mix:', right, '%']), note);
  // The direction that the mix levels were last set for. Empty at first, so that the first one to
  // appear fills the fields.
  let mode = '';
  return {
    el: buildGroup('Channels', buildFields(['Channels:', select]), mix),
    get value() {
      const count = Number(select.value);
      // Turns percent into a factor: 50 becomes 0.5. The second argument matches the levels that
      // `update` fills in, 50 for mono and 100 for stereo.
      const gain = (field: HTMLInputElement) => readNumber(field, count === 1 ? 50 : 100) / 100;
      return { channels: count, mix: { left: gain(left), right: gain(right) } };
    },
    show(preset: SampleTypePreset) {
      const count = preset.channels ?? source.channels;
      // A preset for 6 channels is not on offer for a stereo file, so the selection goes to 2. A
      // value without an option would leave it blank.
      select.value = String(choices.some(([offered]) => offered === count) ? count : source.channels);
    },
    /** Shows the mix levels for conversions between mono and stereo, and resets them when the direction changes. */
    update() {
      const newMode = `${source.channels} to ${select.value}`;
      mix.hidden = newMode !== '2 to 1' && newMode !== '1 to 2';
      // This runs on each input, so without the comparison it would overwrite a level while it is
      // being typed. Hiding the mix leaves `mode` as it is: going from mono to stereo and back to
      // mono keeps edited levels.
      if (mix.hidden || newMode === mode) return;
      mode = newMode;
      left.value = right.value = mode === '2 to 1' ? '50' : '100';
      note.textContent =
        mode === '2 to 1'
          ? 'How much of each side goes into the mono channel.'
          : 'The level of the mono channel on each side.';
    },
  };
}

function buildDepthSection({ prefs }: App, source: ConversionTarget) {
  const select = buildSelect(bitDepthChoices, source.bits);
  const dithers = ditherChoices.map(({ id, label }) => [id, label] as const);
  // A stored dither that is unset or no longer in the list gives way to triangular.
  const last = dithers.find(([id]) => id === prefs.get('convertDither'))?.[0] ?? 'triangular';
  const dither = buildSelect(dithers, last);
  const advanced = buildAdvanced(
    buildFields(['Dither:', dither]),
    buildNote(
      'Dither replaces the distortion of rounding to fewer bits with low, even noise; noise shaping moves that noise toward high frequencies where it is harder to hear.',
    ),
  );
  return {
    el: buildGroup('Bit Depth', buildFields(['Bit Depth:', select, 'bits']), advanced),
    get value() {
      // The cast holds because the options are built from the ids in `ditherChoices`.
      return { bits: Number(select.value), dither: dither.value as Dither };
    },
    show(preset: SampleTypePreset) {
      select.value = String(preset.bits ?? source.bits);
      dither.value = preset.dither ?? dither.value;
    },
    update() {
      // The dither is only hidden at 32 bits. `value` still includes it, and so it is still stored
      // on confirmation.
      advanced.hidden = select.value === '32';
    },
  };
}

function buildNote(text: string): HTMLElement {
  return buildElement('p.note', text);
}
