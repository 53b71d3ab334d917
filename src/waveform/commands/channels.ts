import { audioCommand } from '../../audio/audio-command';
import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import type { MenuItem } from '../../core/ui/menu-items';
import { announce } from '../../core/ui/toast';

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
    checked: ({ selection }) => !selection.channels.includes(false),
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
      checked: ({ selection }) => selection.channels[channel],
      run(document) {
        document.setChannelEnabled(channel, !document.selection.channels[channel]);
        const enabled = document.selection.channels[channel];
        announce(`${name} channel ${enabled ? 'enabled' : 'disabled'}`);
      },
    }),
  ),
];

/** A menu item for each channel of the active file, checked if the channel is enabled for editing. */
export function channelMenuItems(app: App): MenuItem[] {
  const document = activeAudioDocument(app);
  if (!document) return [];
  const { channels } = document.selection;
  const items = channels.map(
    (enabled, channel, { length }): MenuItem => ({
      type: 'cmd',
      label: length === 1 ? 'Mono' : (['Left', 'Right'][channel] ?? `Channel ${channel + 1}`),
      checked: enabled,
      run: () => document.setChannelEnabled(channel, !enabled),
    }),
  );
  if (channels.length === 1) return items;
  const all: MenuItem = {
    type: 'cmd',
    label: 'All Channels',
    checked: app.commands.isChecked('channel.all'),
    run: () => app.commands.run('channel.all'),
  };
  return [all, { type: 'sep' }, ...items];
}
