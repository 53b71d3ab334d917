import type { App } from './app';

/** The arguments of a command, by name. Each command defines its own. */
export type CommandArguments = Record<string, unknown>;

/**
 * An action with a name. Menus, buttons, keys, the command search and scripts all run commands by id,
 * so whatever a user can do is a command.
 */
export interface Command {
  /** Area and action, such as `file.open`. */
  id: string;
  label: string | ((app: App) => string);
  /** The default keys of a command that is created at run time. Those of all others are in `keyboard-map.ts`. */
  shortcut?: string | string[];
  altShortcuts?: string[];
  /** Absent: always enabled. */
  enabled?(app: App, args?: CommandArguments): unknown;
  /** Present: the command shows as a check item. */
  checked?(app: App, args?: CommandArguments): unknown;
  run(app: App, args?: CommandArguments): unknown;
  /**
   * While this returns true, the kind of the active document can't override the command: only the command itself can
   * end what it has started.
   */
  busy?(app: App): unknown;
  /**
   * Whether it waits until pending edits of the active document are computed, because it depends on the audio or the
   * selection. Others, such as Play and Add Marker, run at the moment of the key press.
   */
  afterEdits?: boolean;
  /**
   * Whether further runs are ignored while the command is still running, for example while its dialog is being loaded.
   */
  once?: boolean;
  /**
   * Whether a successful run becomes the App's `lastCommand`, which Repeat Previous Command runs again. A cancelled run
   * returns false.
   */
  repeatable?: boolean;
  /**
   * Whether it runs repeatedly while its key is held. From the second time on it gets the argument `held`, to make all
   * of them one undo step. Other commands run once per key press.
   */
  autoRepeats?: boolean;
  /** Whether it belongs to an effect. Favorites record these commands in their own way. */
  effectCommand?: boolean;
}

/** Whether a document of any kind is open. An `enabled` condition for commands. */
export function hasDocument({ active }: App): boolean {
  return active !== null;
}

/** An expected error, whose message is for the user. It is shown, but not logged. */
export class UserError extends Error {
  override readonly name = 'UserError';
  readonly expected = true;
}

export function isUserError(error: unknown): error is UserError {
  return error instanceof Error && (error as Partial<UserError>).expected === true;
}

/** The error of cancelled work. Callers recognize it by `isCancellation` and show no message. */
export function cancellation(): Error {
  return new DOMException('Cancelled', 'AbortError');
}

export function isCancellation(error: unknown): boolean {
  return error instanceof Error && (error.name === 'AbortError' || error.message === 'Cancelled');
}

/** Resolves to null if the work is cancelled, in place of rejecting. */
export async function nullIfCancelled<Result>(work: Promise<Result>): Promise<Result | null> {
  try {
    return await work;
  } catch (error) {
    if (isCancellation(error)) return null;
    throw error;
  }
}
