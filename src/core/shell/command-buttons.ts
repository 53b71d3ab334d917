import type { App } from '../app';
import type { CommandArguments } from '../command';
import { buildIconButton } from '../ui/icon-button';
import type { IconName } from '../ui/icons';

/** A row of a table of buttons: what it runs, how it looks, what it is called, and whose key follows the name. */
export type ButtonEntry = readonly [command: string, icon: IconName, label: string, keyOf?: string];

export interface CommandButtonOptions {
  className?: string;
  size?: number;
  /** The command whose key the name ends with, as in "Play (Space)". */
  keyOf?: string;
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

/** An icon button that runs a command. Its name and state follow the command by `refreshCommandButtons`. */
export function commandButton(
  app: App,
  command: string,
  icon: IconName,
  label: string,
  { className, size = 16, keyOf, args }: CommandButtonOptions = {},
): HTMLButtonElement {
  const button = buildIconButton(icon, label, {
    size,
    dataset: { command, ...(keyOf && { label, keyOf }) },
    onclick: () => app.commands.run(command, args),
  });
  if (className) button.classList.add(...className.split(' '));
  return button;
}

export function commandButtonRow(
  app: App,
  table: readonly ButtonEntry[] = zoomButtons,
  look: CommandButtonOptions = {},
) {
  const list = table.map(([command, icon, label, keyOf]) =>
    commandButton(app, command, icon, label, { ...look, keyOf }),
  );
  return { list, update: () => refreshCommandButtons(app, list, { pressed: false }) };
}

/** A name with the key that a command has by now, such as "Play (Space)". */
export function withShortcut({ commands }: App, name: string, command: string): string {
  const key = commands.shortcutLabel(command);
  return key ? `${name} (${key})` : name;
}

/** The same as the name of a button that shows a glyph alone. */
export function updateShortcutLabel(app: App, button: HTMLElement, name: string, command: string): void {
  const named = withShortcut(app, name, command);
  if (button.title !== named) button.title = button.ariaLabel = named;
}

/** Hides buttons of unknown commands, disables those of disabled ones, and shows which are on, and their keys. */
export function refreshCommandButtons(
  app: App,
  buttons: Iterable<HTMLButtonElement>,
  { pressed = true } = {},
): void {
  for (const button of buttons) {
    const { command: id = '', label = '', keyOf } = button.dataset;
    const command = app.commands.get(id);
    button.hidden = !command;
    if (!command) continue;
    if (keyOf) updateShortcutLabel(app, button, label, keyOf);
    button.disabled = !app.commands.isEnabled(id);
    if (pressed && command.checked) setPressed(button, app.commands.isChecked(id));
  }
}

export function setPressed(button: HTMLElement, pressed: boolean): void {
  button.setAttribute('aria-pressed', String(pressed));
}

/** Runs the button's command again and again, in small steps, for as long as it is held. */
export function holdToRepeat(app: App, button: HTMLButtonElement, command: string): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const repeat = () => {
    app.commands.run(command, { shuttle: true });
    timer = setTimeout(repeat, holdRepeatMs);
  };
  const release = () => clearTimeout(timer);
  button.addEventListener('pointerdown', ({ button: pressed }) => {
    release();
    if (pressed === 0) timer = setTimeout(repeat, holdDelayMs);
  });
  for (const event of ['pointerup', 'pointerleave', 'pointercancel']) button.addEventListener(event, release);
}
