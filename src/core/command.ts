import type { App } from './app';

/** What a caller hands to a command. Which names a command reads is its own affair. */
export type CommandArguments = Record<string, unknown>;

/**
 * An action with a name. Menus, buttons, keys, the command search and scripts all run commands by id,
 * so whatever a user can do is a command.
 */
export interface Command {
  /** Area and action, such as `file.open`. */
  id: string;
  label: string | ((app: App) => string);
  /** Keys of a command that is made while the program runs. All others have theirs in `keyboard-map.ts`. */
  shortcut?: string | string[];
  altShortcuts?: string[];
  /** Absent: always enabled. */
  enabled?(app: App, args?: CommandArguments): unknown;
  /** Present: the command shows as a check item. */
  checked?(app: App, args?: CommandArguments): unknown;
  run(app: App, args?: CommandArguments): unknown;
  /**
   * While it answers true, the kind of the document in front does not replace the command: it is in the middle of
   * something that only it can end.
   */
  busy?(app: App): unknown;
  /**
   * Works on what is heard of the document in front, or on what is selected there: runs once the edits that were made
   * before it are all worked out. Others, such as Play and Add Marker, belong to the moment of the press.
   */
  afterEdits?: boolean;
  /** Not run a second time while it still runs, such as while its dialog is being fetched. */
  once?: boolean;
  /**
   * A successful run becomes the App's `lastCommand`, which Repeat Last Command runs again. One that was cancelled answers
   * false.
   */
  repeatable?: boolean;
  /**
   * Runs again and again while its key is held. From the second time on it gets `held`, to make one step of an edit. All
   * others act once a press, however long that lasts.
   */
  autoRepeats?: boolean;
  /** One of the commands made per effect; favorites record these in their own way. */
  effectCommand?: boolean;
}

/** For commands on whatever is open, of any kind. */
export function hasDocument({ active }: App): boolean {
  return active !== null;
}

/** A failure that is expected and explained to the user: shown, not logged. */
export class UserError extends Error {
  override readonly name = 'UserError';
  readonly expected = true;
}

export function isUserError(error: unknown): error is UserError {
  return error instanceof Error && (error as Partial<UserError>).expected === true;
}

/** How a cancelled flow ends. Callers test for it and stop quietly. */
export function cancellation(): Error {
  return new DOMException('Cancelled', 'AbortError');
}

export function isCancellation(error: unknown): boolean {
  return error instanceof Error && (error.name === 'AbortError' || error.message === 'Cancelled');
}

/** For callers that go on after a cancellation: they get null in place of a rejection. */
export async function nullIfCancelled<Result>(work: Promise<Result>): Promise<Result | null> {
  try {
    return await work;
  } catch (error) {
    if (isCancellation(error)) return null;
    throw error;
  }
}
