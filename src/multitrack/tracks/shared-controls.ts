import type { App } from '../../core/app';
import { setPressed } from '../../core/shell/command-buttons';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon, type IconName } from '../../core/ui/icons';
import { isSlotOn, type RackSlot } from '../../effects/rack/rack';
import { getEffect } from '../../effects/registry';
import type { SessionDocument } from '../../session/document';
import { findTrack } from '../../session/queries';
import { automationModes, type Track } from '../../session/records';
import type { TrackSwitch } from '../../session/track-controls';
import { createTrackMenu, reachableBuses, setMenuOptions } from './track-menu';

const switchLetters: Partial<Record<TrackSwitch, string>> = { mute: 'M', solo: 'S', arm: 'R' };
const switchIcons: Partial<Record<TrackSwitch, IconName>> = {
  monitor: 'headphones',
  invert: 'polarity',
  fxPower: 'power',
};

/** What a track offers both beside its lane and in the mixer: its switches, its routing and its automation mode. */
export class SharedTrackControls {
  readonly input: HTMLSelectElement | null;
  readonly output: HTMLSelectElement;
  readonly mode: HTMLSelectElement;
  readonly #doc: SessionDocument;
  readonly #id: string;
  readonly #switches = new Map<TrackSwitch, HTMLButtonElement>();

  constructor(app: App, doc: SessionDocument, { id, type }: Track) {
    this.#doc = doc;
    this.#id = id;
    const run = (command: string, args: object) => void app.commands.run(command, { id, ...args });
    this.input =
      type === 'audio'
        ? createTrackMenu('Track input', 'Input', (input) => run('mt.setTrackInput', { input }))
        : null;
    this.output = createTrackMenu('Track output', 'Output', (output) => run('mt.setTrackOutput', { output }));
    this.output.disabled = type === 'master';
    this.mode = createTrackMenu('Automation mode', 'Automation Mode', (mode) =>
      run('mt.setAutomationMode', { mode }),
    );
  }

  addSwitch(property: TrackSwitch, label: string, title = label): HTMLButtonElement {
    const button = buildElement(
      'button.track-switch',
      {
        type: 'button',
        ariaLabel: label,
        title,
        dataset: { switch: property },
        onclick: () => this.#doc.controls.toggle(this.#id, property),
      },
      switchLetters[property] ?? createIcon(switchIcons[property]!, 14),
    );
    this.#switches.set(property, button);
    return button;
  }

  update(track: Track): void {
    for (const [property, button] of this.#switches) setPressed(button, track[property]);
    if (this.input) {
      const device = [
        'default',
        track.channels === 1 ? 'Default Mono Input' : 'Default Stereo Input',
      ] as const;
      // An armed track is recorded into, whatever was chosen before.
      if (track.arm) setMenuOptions(this.input, [device], 'default');
      else setMenuOptions(this.input, [['none', 'None'], device], track.input);
    }
    const isMaster = track.type === 'master';
    const mix = ['master', isMaster ? 'Default Output' : 'Mix'] as const;
    const buses = isMaster ? [] : reachableBuses(this.#doc.state, track, track.output);
    setMenuOptions(this.output, [mix, ...buses], track.output ?? 'master');
    const modes = automationModes.map(({ id, label }) => [id, label] as const);
    setMenuOptions(this.mode, modes, track.mode);
  }
}

/** Keys that turn a knob, move a fader or change a number. */
const valueKeys = /^(Arrow|Page|Home|End|Delete|Backspace|[\d.,+-]$)/;

/** Selects a track when any of its controls is used, by whatever means. Passing over them with Tab selects nothing. */
export function selectOnUse(controls: HTMLElement, select: () => void): void {
  for (const use of ['pointerdown', 'click', 'change']) controls.addEventListener(use, select);
  controls.addEventListener(
    'keydown',
    ({ target, key, ctrlKey, metaKey, altKey }) => {
      const changesValue =
        (target as Element).matches('[role=slider], [role=spinbutton]') && valueKeys.test(key);
      if (changesValue && !ctrlKey && !metaKey && !altKey) select();
    },
    { capture: true },
  );
}

/** The name of an effect on a track, and its power. */
export function describeTrackEffect(doc: SessionDocument, trackId: string, slot: RackSlot, index: number) {
  const on = isSlotOn(slot);
  const name = getEffect(slot.effect)?.name ?? 'Effect';
  const power = buildIconButton('power', `${name} power`, {
    size: 12,
    title: on ? 'Bypass this effect' : 'Turn this effect on',
    onclick: () => toggleTrackEffect(doc, trackId, index),
  });
  setPressed(power, on);
  return { name, on, power };
}

/** Shows a track's effects anew. The button that has the focus keeps it: it may be the one that was just pressed. */
export function replaceEffects(list: HTMLElement, effects: readonly HTMLElement[]): void {
  const buttons = () => [...list.querySelectorAll('button')];
  const focused = buttons().indexOf(document.activeElement as HTMLButtonElement);
  list.replaceChildren(...effects);
  buttons()[focused]?.focus({ preventScroll: true });
}

/** Switches one effect of a track on or off. */
export function toggleTrackEffect(doc: SessionDocument, trackId: string, index: number): void {
  const track = findTrack(doc.state, trackId);
  const slot = track?.fx[index];
  if (!track || !slot) return;
  const on = isSlotOn(slot);
  doc.endGesture();
  doc.changeTrack(on ? 'Effect Off' : 'Effect On', trackId, {
    fx: track.fx.with(index, { ...slot, enabled: !on }),
  });
}
