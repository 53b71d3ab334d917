/*
 * Shows a form for a new file and resolves to a trimmed name with numeric sample rate, channel
 * count and bit depth, or to null on cancel. The preferences seed the rate and channels and are
 * written only after confirmation, so a cancelled dialog leaves the next one's starting values
 * alone.
 */
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../../core/ui/form';
import { bitDepthChoices, channelChoices } from './choices';

const sampleRates = [8000, 11025, 16000, 22050, 32000, 44100, 48000, 88200, 96000, 176400, 192000];

/** Asks what a new file is to be. Its rate and channels are what the next one starts with. */
export async function askNewAudioFile(app: App) {
  const { prefs } = app;
  const name = buildElement('input', { type: 'text', value: app.uniqueName('Untitled') });
  const rate = buildSelect(
    sampleRates.map((hz) => [hz, `${hz} Hz`]),
    prefs.get('defaultRate'),
  );
  // A stored count other than 1 starts the form at stereo.
  const channels = buildSelect(channelChoices, prefs.get('defaultChannels') === 1 ? 1 : 2);
  // Starts at 32 on each call, as the bit depth is not kept in the preferences.
  const bitDepth = buildSelect(bitDepthChoices, 32);
  const confirmed = await showDialog({
    title: 'New Audio File',
    body: buildFields(
      ['File Name:', name],
      ['Sample Rate:', rate],
      ['Channels:', channels],
      ['Bit Depth:', bitDepth],
    ),
    buttons: cancelAndOk,
  });
  if (!confirmed) return null;
  prefs.set('defaultRate', Number(rate.value));
  prefs.set('defaultChannels', Number(channels.value));
  return {
    name: name.value.trim() || 'Untitled',
    sampleRate: Number(rate.value),
    channels: Number(channels.value),
    bitDepth: Number(bitDepth.value),
  };
}
