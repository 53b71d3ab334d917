import { setPressed } from '../../core/shell/command-buttons';
import { buildElement } from '../../core/ui/element';
import { channelLabel } from './lanes';
import { channelColor } from './wave-picture';
import type { WaveformView } from './waveform-view';

const layeredSpacing = 22;

/** A button beside each lane that switches its channel on or off for editing. */
export class ChannelButtons {
  readonly el = buildElement('div.channel-buttons');
  readonly #view: WaveformView;

  constructor(view: WaveformView) {
    this.#view = view;
  }

  /** Updates the buttons after a change of the document's channels or the layout of the lanes. */
  update(): void {
    const { app, doc, layered } = this.#view;
    const lanes = this.#view.lanes();
    if (this.el.children.length !== lanes.length) {
      this.el.replaceChildren(...lanes.map((_, i) => this.#createButton(i, lanes.length)));
    }
    const uniqueColors = app.prefs.get('waveUniqueColors');
    lanes.forEach(({ top, bottom }, i) => {
      const button = this.el.children[i] as HTMLElement;
      const enabled = doc.selection.channels[i];
      const spread = layered ? (i - (lanes.length - 1) / 2) * layeredSpacing : 0;
      const state = enabled ? 'enabled for editing. Click to disable.' : 'disabled. Click to enable.';
      button.title = `Channel ${button.textContent} ${state}`;
      button.style.top = `${Math.round((top + bottom) / 2 - 8 + spread)}px`;
      button.style.color = uniqueColors && enabled ? channelColor(i) : '';
      setPressed(button, enabled);
    });
  }

  #createButton(channel: number, count: number): HTMLElement {
    const { doc } = this.#view;
    const label = channelLabel(channel, count);
    return buildElement(
      'button.channel-button',
      {
        type: 'button',
        'aria-label': `Edit channel ${label}`,
        onclick: () => doc.setChannelEnabled(channel, !doc.selection.channels[channel]),
      },
      label,
    );
  }
}
