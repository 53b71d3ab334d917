import type { App } from '../../core/app';
import { setPressed } from '../../core/shell/command-buttons';
import { createHotNumber } from '../../core/ui/controls/hot-number';
import { createKnob } from '../../core/ui/controls/knob';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import type { SessionDocument } from '../../session/document';
import { setTrackSend } from '../../session/edits/routing';
import { sendCount, silentVolume, type Track, type TrackSend } from '../../session/records';
import { formatDbShort, formatPan, formatVolumeDb, parseDb } from '../level-text';
import './sends.css';
import { busRoutes, createTrackMenu, type MenuOption, reachableBuses, setMenuOptions } from './track-menu';

const lowestKnobLevel = -60;
const loudest = 12;

interface ControlPlace {
  /** One line for the header of a track, in place of the mixer's form. */
  readonly compact?: boolean;
}

/** Edits the sends of a track, one slot at a time. */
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
  #shown: readonly unknown[] = [];

  constructor(_: App, doc: SessionDocument, track: Track, { compact = false }: ControlPlace = {}) {
    this.#doc = doc;
    this.#track = track;
    const destination = [createIcon('corner-down-right', 14), this.#target];
    if (compact) {
      const level = createHotNumber({
        min: silentVolume,
        max: loudest,
        step: 0.1,
        value: 0,
        defaultValue: 0,
        label: 'Send level (dB)',
        format: formatDbShort,
        parse: parseDb,
        onInput: (value) => this.#edit({ level: value }, 'input'),
        onChange: (value) => this.#edit({ level: value }),
      });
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
      const knobLevel = (value: number) => (value <= lowestKnobLevel ? silentVolume : value);
      const level = createKnob({
        min: lowestKnobLevel,
        max: loudest,
        step: 0.1,
        value: 0,
        defaultValue: 0,
        label: 'Send level',
        size: 22,
        format: (value) => formatVolumeDb(knobLevel(value)),
        onInput: (value) => this.#edit({ level: knobLevel(value) }, 'input'),
        onChange: (value) => this.#edit({ level: knobLevel(value) }),
      });
      const pan = createKnob({
        min: -100,
        max: 100,
        step: 1,
        value: 0,
        defaultValue: 0,
        bipolar: true,
        label: 'Send pan',
        size: 22,
        format: formatPan,
        onInput: (value) => this.#edit({ pan: value }, 'input'),
        onChange: (value) => this.#edit({ pan: value }),
      });
      const [levelText, panText] = [buildElement('output'), buildElement('output')];
      this.#showLevels = (value, side) => {
        level.setValue(Math.max(lowestKnobLevel, value));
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

  /** The one that is shown, once there is one in its slot. */
  get send(): TrackSend | undefined {
    return this.#track.sends[this.#index];
  }

  update(track: Track): void {
    this.#track = track;
    const { state } = this.#doc;
    const wanted = [this.#index, track.sends, busRoutes(state)];
    if (wanted.every((part, i) => part === this.#shown[i])) return;
    this.#shown = wanted;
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
