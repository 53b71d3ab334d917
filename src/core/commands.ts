import type { App } from './app';
import { type Command, type CommandArguments, isUserError } from './command';
import { failureText } from './failure-text';
import { defaultShortcuts } from './keyboard-map';
import {
  formatShortcut,
  isReservedShortcut,
  type KeyPress,
  normalizeShortcut,
  shortcutFromEvent,
} from './shortcuts';

/** Observes every command that runs, for the recording of favorites. */
export interface CommandWatcher {
  before?(id: string, args?: CommandArguments): void;
  after?(id: string, args?: CommandArguments): void;
}

/** All commands by id, with their keyboard shortcuts. `run` is the only way to run one. */
export class CommandRegistry {
  readonly commands = new Map<string, Command>();
  readonly byShortcut = new Map<string, string>();
  /** Custom keys by command id. An empty list means that the command has none. */
  overrides: Map<string, string[]>;
  readonly watchers = new Set<CommandWatcher>();
  readonly #running = new Set<Command>();
  readonly app: App;

  constructor(app: App) {
    this.app = app;
    this.overrides = this.#storedOverrides();
  }

  watch(watcher: CommandWatcher): () => void {
    this.watchers.add(watcher);
    return () => {
      this.watchers.delete(watcher);
    };
  }

  /** Adds commands. One with the id of an earlier one replaces it and keeps its position. */
  register(commands: Command | readonly Command[]): void {
    for (const command of [commands].flat() as Command[]) {
      this.commands.set(command.id, command);
      for (const key of this.keysFor(command.id)) this.byShortcut.set(normalizeShortcut(key), command.id);
    }
  }

  /** Removes a command and its keys. */
  remove(id: string): void {
    this.commands.delete(id);
    for (const [key, owner] of this.byShortcut) if (owner === id) this.byShortcut.delete(key);
  }

  defaultKeys(id: string): readonly string[] {
    const command = this.commands.get(id);
    if (!command) return [];
    return defaultShortcuts.get(id) ?? [command.shortcut ?? [], command.altShortcuts ?? []].flat();
  }

  keysFor(id: string): readonly string[] {
    return this.overrides.get(id) ?? this.defaultKeys(id);
  }

  commandFor(shortcut: string): string | undefined {
    return this.byShortcut.get(normalizeShortcut(shortcut));
  }

  /** Assigns keys to a command, and removes them from all other commands. */
  setShortcuts(id: string, keys: readonly string[]): void {
    const taken = new Set(keys.map((key) => normalizeShortcut(key)));
    for (const other of new Set([...this.commands.keys(), ...this.overrides.keys()])) {
      if (other === id) continue;
      const keysOfOther = this.keysFor(other);
      const remaining = keysOfOther.filter((key) => !taken.has(normalizeShortcut(key)));
      if (remaining.length < keysOfOther.length) this.overrides.set(other, remaining);
    }
    this.overrides.set(id, [...keys]);
    this.#saveOverrides();
  }

  replaceOverrides(overrides: Record<string, readonly string[]>): void {
    this.overrides = new Map(Object.entries(overrides).map(([id, keys]) => [id, [...keys]]));
    this.#saveOverrides();
  }

  resetShortcuts(id?: string): void {
    if (id === undefined) this.overrides.clear();
    else this.overrides.delete(id);
    this.#saveOverrides();
  }

  /** Reloads the custom keys after the setting has changed. */
  reloadShortcuts(): void {
    this.overrides = this.#storedOverrides();
    this.#rebuild();
  }

  /** The command with the overrides of the active document's kind. */
  get(id: string): Command | undefined {
    const command = this.commands.get(id);
    const { active, documentKinds } = this.app;
    const kindCommands = active && documentKinds.get(active.kind)?.commands;
    if (!kindCommands || !Object.hasOwn(kindCommands, id) || command?.busy?.(this.app)) return command;
    return { run: () => undefined, ...(command ?? { id, label: id }), ...kindCommands[id] };
  }

  isEnabled(id: string, args?: CommandArguments): boolean {
    const command = this.get(id);
    if (!command) return false;
    try {
      return command.enabled ? Boolean(command.enabled(this.app, args)) : true;
    } catch {
      return false;
    }
  }

  isChecked(id: string, args?: CommandArguments): boolean {
    return Boolean(this.get(id)?.checked?.(this.app, args));
  }

  label(id: string): string {
    const label = this.get(id)?.label ?? id;
    return typeof label === 'function' ? label(this.app) : label;
  }

  /** Runs a command. Errors are shown to the user here, so this never rejects. */
  async run(id: string, args?: CommandArguments): Promise<unknown> {
    const document = this.app.active;
    if (document?.pendingEdit && this.get(id)?.afterEdits) {
      await document.pendingEdit;
      // Meanwhile another document may have become active, or this one may have been closed.
      this.app.activate(document);
      if (this.app.active !== document) return undefined;
    }
    const command = this.get(id);
    if (!command) {
      console.warn(`Unknown command ${id}`);
      return undefined;
    }
    if (!this.isEnabled(id, args)) return undefined;
    const registered = this.commands.get(id);
    if (registered?.once) {
      if (this.#running.has(registered)) return undefined;
      this.#running.add(registered);
    }
    try {
      for (const watcher of [...this.watchers]) watcher.before?.(id, args);
      const result = await command.run(this.app, args);
      for (const watcher of [...this.watchers]) watcher.after?.(id, args);
      if (command.repeatable && result !== false) this.app.lastCommand = { id, args };
      return result;
    } catch (error) {
      if (!isUserError(error)) console.error(error);
      this.app.notify(failureText(error), { error: true });
      return undefined;
    } finally {
      if (registered) this.#running.delete(registered);
    }
  }

  match(event: KeyPress): string | undefined {
    return this.byShortcut.get(shortcutFromEvent(event));
  }

  /** The first of the command's keys that the browser doesn't reserve, as menus and tooltips show it. */
  shortcutLabel(id: string): string {
    return formatShortcut(this.keysFor(id).find((key) => !isReservedShortcut(key)) ?? '');
  }

  #rebuild(): void {
    this.byShortcut.clear();
    for (const id of this.commands.keys()) {
      for (const key of this.keysFor(id)) this.byShortcut.set(normalizeShortcut(key), id);
    }
  }

  #saveOverrides(): void {
    this.#rebuild();
    this.app.prefs.set('shortcuts', Object.fromEntries(this.overrides));
  }

  #storedOverrides(): Map<string, string[]> {
    return new Map(Object.entries(this.app.prefs.get('shortcuts')));
  }
}
