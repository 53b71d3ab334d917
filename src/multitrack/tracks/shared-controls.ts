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

/** The controls of a track that its header and its mixer strip share: switches, routing and automation mode. */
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
      // An armed track always records the default input.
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

/** The keys that change the value of a knob, fader or number. */
const valueKeys = /^(Arrow|Page|Home|End|Delete|Backspace|[\d.,+-]$)/;

/**
 * Selects a track when one of its controls is used by pointer or keyboard. Moving the focus with Tab does not select
 * it.
 */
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

/** Returns the name and state of a track effect, and its power button. */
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

/** Replaces the list of effects. The focus stays on the same button, which may just have been pressed. */
export function replaceEffects(list: HTMLElement, effects: readonly HTMLElement[]): void {
  const buttons = () => [...list.querySelectorAll('button')];
  const focused = buttons().indexOf(document.activeElement as HTMLButtonElement);
  list.replaceChildren(...effects);
  buttons()[focused]?.focus({ preventScroll: true });
}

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
