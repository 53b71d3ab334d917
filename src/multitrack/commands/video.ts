import { type Command, UserError } from '../../core/command';

/** Comes with the Video panel. */
export const fullScreenVideo: Command = {
  id: 'view.videoFullScreen',
  label: 'Full Screen Video',
  enabled: () => document.fullscreenEnabled,
  async run({ dock }) {
    if (document.fullscreenElement) return document.exitFullscreen();
    dock?.openPanel('video', { focus: false });
    try {
      await dock?.instance('video')?.el.requestFullscreen();
    } catch {
      throw new UserError('Full screen is not available here.');
    }
  },
};
