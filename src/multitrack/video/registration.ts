import type { App } from '../../core/app';
import { isSession } from '../../core/session';
import { postOpenHooks } from '../../files/open';
import { activeVideoSource } from '../../session/video';
import { insertHooks } from '../../session-work/media/insert';
import { attachedVideo, attachVideoOnOpen, insertVideoIntoSession } from './attach';
import { videoCommands, videoZoomLevels } from './commands';

/** Registers the video track of sessions and the Video panel. */
export function registerVideo(app: App): void {
  postOpenHooks.add(attachVideoOnOpen);
  insertHooks.add(insertVideoIntoSession);
  app.registerPanel({
    id: 'video',
    title: 'Video',
    create: async (app) => (await import('./panel')).createVideoPanel(app),
    near: ['properties', 'assistant', 'effects'],
    menu: () => [...videoZoomLevels.map(({ command }) => command), '-', 'view.videoTimecode'],
  });
  app.commands.register(videoCommands);
  app.videoFrameRate = (document) =>
    (isSession(document) ? activeVideoSource(document) : attachedVideo(document))?.fps;
}
