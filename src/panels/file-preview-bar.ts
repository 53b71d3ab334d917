import type { App } from '../core/app';
import { commandButton, refreshCommandButtons } from '../core/shell/command-buttons';
import { buildElement } from '../core/ui/element';
import { buildCheckBox } from '../core/ui/form';
import { buildIconButton } from '../core/ui/icon-button';
import { createIcon } from '../core/ui/icons';

/** The transport below the list of files, for a quick preview. */
export function createPreviewBar(app: App) {
  const { prefs } = app;
  const plays = () => app.transport.plays(app.active);
  const play = buildIconButton('play', 'Play from Start', {
    onclick: () => (plays() ? app.stop() : app.play({ from: 0 })),
  });
  const loop = commandButton(app, 'transport.loop', 'repeat', 'Loop Playback');
  const autoPlay = buildCheckBox('Auto-play', false);
  autoPlay.el.title = 'Play files as you select them';
  autoPlay.box.addEventListener('change', () => prefs.set('filesAutoPlay', autoPlay.box.checked));
  const el = buildElement('div.toolbar', play, loop, autoPlay.el);
  return {
    el,
    update() {
      el.hidden = !prefs.get('filesPreviewBar');
      autoPlay.box.checked = prefs.get('filesAutoPlay');
      play.disabled = !app.active;
      play.replaceChildren(createIcon(plays() ? 'square' : 'play'));
      refreshCommandButtons(app, [loop]);
    },
  };
}
