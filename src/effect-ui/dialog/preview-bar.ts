import { setPressed } from '../../core/shell/command-buttons';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { announce } from '../../core/ui/toast';
import { routeText } from '../../effects/channel-route';
import type { EditedEffect } from './edited-effect';
import { createInOutMeters } from './in-out-meters';
import { LivePreview, type LivePreviewOptions } from './live-preview';
import './preview-bar.css';

export interface PreviewBarOptions extends LivePreviewOptions {
  onPower?(on: boolean): void;
}

/** The controls of the live preview: bypass, play and loop. */
export function createPreviewBar(
  effect: EditedEffect,
  { onPower, ...options }: PreviewBarOptions,
): { el: HTMLElement; preview: LivePreview } {
  const { prefs } = effect.app;
  const preview = new LivePreview(effect, options, () => show());
  // In a session, the levels of a single effect are not measured.
  const meters = effect.doc && createInOutMeters(effect, effect.doc);

  const power = buildIconButton('power', 'Effect power', {
    title: 'Turn the effect on or off (bypass) while previewing',
    'aria-pressed': String(preview.power),
    onclick() {
      preview.power = !preview.power;
      setPressed(power, preview.power);
      announce(preview.power ? 'Effect on' : 'Effect bypassed');
      onPower?.(preview.power);
    },
  });
  const play = buildElement('button.icon-button.preview', {
    type: 'button',
    disabled: !preview.available,
    title: preview.available
      ? 'Play the selection through the effect'
      : 'Preview is not available for this effect',
    onclick: () => preview.toggle(),
  });
  const channels = effect.doc?.channelCount ?? 2;
  const route = buildElement('span.route');
  const show = () => {
    const { playing } = preview;
    // With more than two channels, there is no routing.
    route.textContent = channels > 2 ? '' : routeText(preview.route, channels);
    play.replaceChildren(createIcon(playing ? 'transport-stop' : 'transport-play'));
    play.ariaLabel = playing ? 'Stop preview' : 'Preview';
    play.classList.toggle('on', playing);
    meters?.run(playing);
  };
  show();
  const loop = buildIconButton('transport-loop', 'Loop preview', {
    title: 'Loop the preview',
    'aria-pressed': String(prefs.get('fxPreviewLoop')),
    onclick() {
      preview.toggleLoop();
      setPressed(loop, prefs.get('fxPreviewLoop'));
    },
  });
  return { el: buildElement('div.preview-bar', route, power, play, loop, meters?.el), preview };
}
