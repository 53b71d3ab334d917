import type { App } from '../../core/app';
import { type Command, UserError } from '../../core/command';
import { switchCommand } from '../../core/setting-switch';
import type { VideoClip } from '../../session/records';
import { setVideoClip, updateVideoClip } from '../../session/video';
import { sessionCommand } from '../commands/session-command';

/** The zoom levels of the Video panel, with their values in the setting `videoZoom`. */
export const videoZoomLevels = [
  { id: 'fit', label: 'Best Fit', command: 'view.videoFit' },
  ...['25', '50', '100', '200'].map((id) => ({ id, label: `${id}%`, command: `view.video${id}` })),
] as const;

export function currentVideoZoom({ prefs }: App): (typeof videoZoomLevels)[number] {
  return videoZoomLevels.find(({ id }) => id === prefs.get('videoZoom')) ?? videoZoomLevels[0];
}

const hasUnlockedVideo = ({ state }: { state: { video?: VideoClip } }) => state.video && !state.video.locked;

export const videoCommands: Command[] = [
  ...videoZoomLevels.map(
    ({ id, label, command }): Command => ({
      id: command,
      label,
      checked: (app) => currentVideoZoom(app).id === id,
      run({ prefs, dock }) {
        prefs.set('videoZoom', id);
        if (!dock?.isOpen('video')) dock?.openPanel('video');
      },
    }),
  ),
  {
    id: 'video.showPanel',
    label: 'Show Video Panel',
    run: ({ dock }) => dock?.openPanel('video'),
  },
  switchCommand('view.videoTimecode', 'Show Timecode on Video', 'videoTimecode'),
  {
    id: 'view.videoFullScreen',
    label: 'Full Screen Video',
    enabled: () => document.fullscreenEnabled,
    async run({ dock }) {
      if (document.fullscreenElement) return document.exitFullscreen();
      dock?.openPanel('video', { focus: false });
      const panel = await dock?.whenReady('video');
      try {
        await panel?.el.requestFullscreen();
      } catch {
        throw new UserError('Full screen is not available here.');
      }
    },
  },
  sessionCommand({
    id: 'video.remove',
    label: 'Remove Video',
    enabled: ({ state }) => state.video,
    run: (session) => session.apply('Remove Video', setVideoClip(session.state, null)),
  }),
  sessionCommand({
    id: 'video.toPlayhead',
    label: 'Move Video Start to Playhead',
    enabled: hasUnlockedVideo,
    run: (session, { playhead }) =>
      session.apply('Move Video Clip', updateVideoClip(session.state, { start: playhead })),
  }),
  sessionCommand({
    id: 'video.toStart',
    label: 'Move Video to Session Start',
    enabled: hasUnlockedVideo,
    run: (session) => session.apply('Move Video Clip', updateVideoClip(session.state, { start: 0 })),
  }),
  sessionCommand({
    id: 'video.lock',
    label: 'Lock Video in Time',
    enabled: ({ state }) => state.video,
    checked: ({ state }) => state.video?.locked,
    run: (session) =>
      session.apply(
        'Lock Video in Time',
        updateVideoClip(session.state, ({ locked }) => ({ locked: !locked })),
      ),
  }),
];
