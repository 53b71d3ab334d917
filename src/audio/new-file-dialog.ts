import type { App } from '../core/app';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../core/ui/form';
import { bitDepthChoices, channelChoices } from './sample-type-choices';

export const sampleRates = [8000, 11025, 16000, 22050, 32000, 44100, 48000, 88200, 96000, 176400, 192000];

interface NewFileOptions {
  /** The default name. */
  name?: string;
  note?: string;
  confirm?: string;
  rates?: readonly number[];
  bitDepths?: typeof bitDepthChoices;
}

/** Asks for the properties of a new file. The sample rate and channels become the defaults for the next one. */
export async function askNewAudioFile(
  app: App,
  {
    name: base = 'Untitled',
    note,
    confirm = 'OK',
    rates = sampleRates,
    bitDepths = bitDepthChoices,
  }: NewFileOptions = {},
) {
  const { prefs } = app;
  const defaultRate = prefs.get('defaultRate');
  const name = buildElement('input', { type: 'text', value: app.uniqueName(base) });
  const rate = buildSelect(
    rates.map((hz) => [hz, `${hz} Hz`]),
    rates.includes(defaultRate) ? defaultRate : 48000,
  );
  const channels = buildSelect(channelChoices, prefs.get('defaultChannels') === 1 ? 1 : 2);
  const bitDepth = buildSelect(bitDepths, 32);
  const confirmed = await showDialog({
    title: 'New Audio File',
    body: buildElement(
      'div.form',
      note && buildElement('p.note', note),
      buildFields(
        ['File Name:', name],
        ['Sample Rate:', rate],
        ['Channels:', channels],
        ['Bit Depth:', bitDepth],
      ),
    ),
    buttons: [cancelAndOk[0], { ...cancelAndOk[1], label: confirm }],
  });
  if (!confirmed) return null;
  prefs.set('defaultRate', Number(rate.value));
  prefs.set('defaultChannels', Number(channels.value));
  return {
    name: name.value.trim() || base,
    sampleRate: Number(rate.value),
    channels: Number(channels.value),
    bitDepth: Number(bitDepth.value),
  };
}
