import type { App } from '../app';
import type { CommandArguments } from '../command';
import { isMainPress } from '../ui/drag';
import { buildIconButton } from '../ui/icon-button';
import type { IconName } from '../ui/icons';

/** A button in a list of buttons: its command, icon and label, and the command whose shortcut the tooltip shows. */
export type ButtonEntry = readonly [command: string, icon: IconName, label: string, shortcutOf?: string];

export interface CommandButtonOptions {
  className?: string;
  size?: number;
  /** The command whose shortcut follows the label, as in "Play (Space)". */
  shortcutOf?: string;
  args?: CommandArguments;
}

const holdDelayMs = 350;
const holdRepeatMs = 60;

/** The editor's zoom buttons. */
export const zoomButtons: readonly ButtonEntry[] = [
  ['view.zoomInAmp', 'zoom-in-amp', 'Zoom In (Amplitude)'],
  ['view.zoomOutAmp', 'zoom-out-amp', 'Zoom Out (Amplitude)'],
  ['view.zoomInTime', 'zoom-in-time', 'Zoom In (Time)'],
  ['view.zoomOutTime', 'zoom-out-time', 'Zoom Out (Time)'],
  ['view.zoomFull', 'zoom-full', 'Zoom Out Full (All Axes)'],
  ['view.zoomInPoint', 'zoom-in-point', 'Zoom In at In Point'],
  ['view.zoomOutPoint', 'zoom-out-point', 'Zoom In at Out Point'],
  ['view.zoomSelection', 'zoom-selection', 'Zoom to Selection'],
  ['view.zoomResetTime', 'zoom-reset', 'Zoom Reset (Time)'],
  ['view.zoomInTrack', 'zoom-in-track', 'Zoom In Full (Selected Track)'],
];

/** An icon button that runs a command. `refreshCommandButtons` updates its label and state. */
export function commandButton(
  app: App,
  command: string,
  icon: IconName,
  label: string,
  { className, size = 16, shortcutOf, args }: CommandButtonOptions = {},
): HTMLButtonElement {
  const button = buildIconButton(icon, label, {
    size,
    dataset: { command, ...(shortcutOf && { label, shortcutOf }) },
    onclick: () => app.commands.run(command, args),
  });
  if (className) button.classList.add(...className.split(' '));
  return button;
}

export function commandButtonRow(
  app: App,
  table: readonly ButtonEntry[] = zoomButtons,
  options: CommandButtonOptions = {},
) {
  const list = table.map(([command, icon, label, shortcutOf]) =>
    commandButton(app, command, icon, label, { ...options, shortcutOf }),
  );
  return { list, update: () => refreshCommandButtons(app, list, { pressed: false }) };
}

/** Appends the current shortcut of a command to a name, as in "Play (Space)". */
export function withShortcut({ commands }: App, name: string, command: string): string {
  const key = commands.shortcutLabel(command);
  return key ? `${name} (${key})` : name;
}

/** Sets the label and the tooltip of an icon button to a name with the current shortcut of a command. */
export function updateShortcutLabel(app: App, button: HTMLElement, name: string, command: string): void {
  const named = withShortcut(app, name, command);
  if (button.title !== named) button.title = button.ariaLabel = named;
}

/**
 * Updates buttons from their commands: hides those of unknown commands, disables those of disabled ones, and shows
 * which are checked, and their shortcuts.
 */
export function refreshCommandButtons(
  app: App,
  buttons: Iterable<HTMLButtonElement>,
  { pressed = true } = {},
): void {
  for (const button of buttons) {
    const { command: id = '', label = '', shortcutOf } = button.dataset;
    const command = app.commands.get(id);
    button.hidden = !command;
    if (!command) continue;
    if (shortcutOf) updateShortcutLabel(app, button, label, shortcutOf);
    button.disabled = !app.commands.isEnabled(id);
    if (pressed && command.checked) setPressed(button, app.commands.isChecked(id));
  }
}

export function setPressed(button: HTMLElement, pressed: boolean): void {
  button.setAttribute('aria-pressed', String(pressed));
}

/** Runs the button's command repeatedly, in small steps, while it is held. */
export function repeatWhileHeld(app: App, button: HTMLButtonElement, command: string): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const repeat = () => {
    app.commands.run(command, { shuttle: true });
    timer = setTimeout(repeat, holdRepeatMs);
  };
  const release = () => clearTimeout(timer);
  button.addEventListener('pointerdown', (event) => {
    release();
    if (isMainPress(event)) timer = setTimeout(repeat, holdDelayMs);
  });
  for (const event of ['pointerup', 'pointerleave', 'pointercancel']) button.addEventListener(event, release);
}
