import { activeAudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { MenuItem } from '../core/ui/menu-items';
import { timeFormats } from '../core/ui/time-format';

/** One item a time format, checked for the one in use. */
export function timeFormatMenuItems({ prefs }: App): MenuItem[] {
  return timeFormats.map(({ id, label }) => ({
    type: 'cmd',
    label: id === 'frames' ? `Custom (${prefs.get('customFps')} fps)` : label,
    checked: prefs.get('timeFormat') === id,
    run: () => prefs.set('timeFormat', id),
  }));
}

export function documentMenuItems(app: App): MenuItem[] {
  return app.documents.map((document) => ({
    type: 'cmd',
    label: document.dirty ? `${document.name} *` : document.name,
    checked: document === app.active,
    run: () => app.activate(document),
  }));
}

/** One item a channel of the active file, checked while it takes part in editing. */
export function channelMenuItems(app: App): MenuItem[] {
  const document = activeAudioDocument(app);
  if (!document) return [];
  return document.selection.channels.map((enabled, channel, { length }) => ({
    type: 'cmd',
    label: length === 1 ? 'Mono' : (['Left', 'Right'][channel] ?? `Channel ${channel + 1}`),
    checked: enabled,
    run: () => document.setChannelEnabled(channel, !enabled),
  }));
}
