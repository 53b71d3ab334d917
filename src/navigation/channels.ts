import { audioCommand } from '../audio/audio-command';
import type { Command } from '../core/command';
import { announce } from '../core/ui/toast';

const channels: readonly [id: string, name: string][] = [
  ['left', 'Left'],
  ['right', 'Right'],
  ['center', 'Center'],
  ['lfe', 'LFE'],
  ['leftSurround', 'Left Surround'],
  ['rightSurround', 'Right Surround'],
];

export const channelCommands: Command[] = [
  audioCommand({
    id: 'channel.all',
    label: 'Enable All Channels',
    enabled: ({ channelCount }) => channelCount > 1,
    checked: ({ active }) => !active?.selection.channels?.includes(false),
    run(document) {
      const { start, end, channels } = document.selection;
      document.setSelection(start, end, { channels: channels.map(() => true) });
    },
  }),
  ...channels.map(([id, name], channel) =>
    audioCommand({
      id: `channel.${id}`,
      label: `Toggle ${name} Channel`,
      enabled: ({ channelCount }) => channelCount > Math.max(1, channel),
      checked: ({ active }) => active?.selection.channels?.[channel],
      run(document) {
        document.setChannelEnabled(channel, !document.selection.channels[channel]);
        const enabled = document.selection.channels[channel];
        announce(`${name} channel ${enabled ? 'enabled' : 'disabled'}`);
      },
    }),
  ),
];
