import { setPressed } from '../../core/shell/command-buttons';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import type { SessionDocument } from '../../session/document';
import { setTrackSend } from '../../session/edits/routing';
import { sendCount, type Track, type TrackSend } from '../../session/records';
import { formatDbShort, formatPan } from '../level-text';
import { createPanKnob, createVolumeField, createVolumeKnob } from './level-controls';
import './sends.css';
import {
  busRoutingKey,
  createTrackMenu,
  type MenuOption,
  reachableBuses,
  setMenuOptions,
} from './track-menu';

const maxSendLevel = 12;

interface SendsOptions {
  /** The compact form for track headers. Default: the form for the mixer. */
  readonly compact?: boolean;
}

/** Edits the sends of a track, one at a time. */
export class TrackSendsControl {
  readonly el: HTMLElement;
  readonly #doc: SessionDocument;
  readonly #slot = createTrackMenu('Send', 'Choose a send to show', (value) => {
    this.#index = Number(value);
    this.update(this.#track);
  });
  readonly #power = buildIconButton('power', 'Send on', {
    size: 14,
    title: 'Send On/Off',
    onclick: () => this.#edit({ on: !(this.send?.on ?? false) }),
  });
  readonly #pre = buildElement(
    'button.text-switch',
    {
      type: 'button',
      ariaLabel: 'Pre-fader send',
      title: 'Pre-Fader (send before the track volume and pan)',
      onclick: () => this.#edit({ pre: !this.send?.pre }),
    },
    'Pre',
  );
  readonly #target = createTrackMenu('Send destination', 'Send To', (value) =>
    this.#edit({ target: value || null }),
  );
  readonly #showLevels: (level: number, pan: number) => void;
  #index = 0;
  #track: Track;
  #displayedInputs: readonly unknown[] = [];

  constructor(doc: SessionDocument, track: Track, { compact = false }: SendsOptions = {}) {
    this.#doc = doc;
    this.#track = track;
    const destination = [createIcon('corner-down-right', 14), this.#target];
    const setLevel = (level: number, phase: 'input' | 'change') => this.#edit({ level }, phase);
    if (compact) {
      const level = createVolumeField({ label: 'Send level (dB)', max: maxSendLevel, set: setLevel });
      this.#showLevels = (value) => level.setValue(value);
      this.el = buildElement(
        'div.track-sends.compact',
        buildElement(
          'div.line',
          createIcon('corner-down-right', 14),
          this.#slot,
          this.#power,
          this.#pre,
          level,
        ),
        buildElement('div.line', ...destination),
      );
    } else {
      const level = createVolumeKnob({ label: 'Send level', size: 22, max: maxSendLevel, set: setLevel });
      const pan = createPanKnob({
        label: 'Send pan',
        size: 22,
        set: (value, phase) => this.#edit({ pan: value }, phase),
      });
      const [levelText, panText] = [buildElement('span.value'), buildElement('span.value')];
      this.#showLevels = (value, side) => {
        level.setValue(value);
        pan.setValue(side);
        levelText.textContent = formatDbShort(value);
        panText.textContent = formatPan(side);
      };
      this.el = buildElement(
        'div.track-sends',
        { role: 'group', ariaLabel: 'Sends' },
        buildElement('div.line', this.#slot, buildElement('span.spacer'), this.#power, this.#pre),
        buildElement('div.line.knobs', level, levelText, pan, panText),
        buildElement('div.line', ...destination),
      );
    }
    this.update(track);
  }

  /** The displayed send. Undefined for an empty slot. */
  get send(): TrackSend | undefined {
    return this.#track.sends[this.#index];
  }

  update(track: Track): void {
    this.#track = track;
    const { state } = this.#doc;
    const inputs = [this.#index, track.sends, busRoutingKey(state)];
    if (inputs.every((part, i) => part === this.#displayedInputs[i])) return;
    this.#displayedInputs = inputs;
    const { send } = this;
    const busOf = (slot: number) => state.tracks.find(({ id }) => id === track.sends[slot]?.target);
    const slots = Array.from({ length: sendCount }, (_, slot): MenuOption => {
      const [name, title] = [`S${slot + 1}`, `Send ${slot + 1}`];
      const bus = busOf(slot);
      return [String(slot), bus ? `${name} •` : name, bus ? `${title} to ${bus.name}` : title];
    });
    setMenuOptions(this.#slot, slots, String(this.#index));
    const hasTarget = busOf(this.#index) !== undefined;
    setPressed(this.#power, Boolean(send?.on && hasTarget));
    setPressed(this.#pre, Boolean(send?.pre));
    this.#showLevels(send?.level ?? 0, send?.pan ?? 0);
    const targets = reachableBuses(state, track, send?.target);
    setMenuOptions(this.#target, [['', 'None'], ...targets], hasTarget ? send!.target : '');
    this.el.classList.toggle('unused', !hasTarget);
  }

  #edit(change: Partial<TrackSend>, phase: 'input' | 'change' = 'change'): void {
    const { id } = this.#track;
    this.#doc.apply('Track Send', setTrackSend(this.#doc.state, id, this.#index, change), {
      coalesce: `send:${id}:${this.#index}`,
    });
    if (phase === 'change') this.#doc.endGesture();
  }
}
