import type { App } from '../../core/app';
import type { CommandRegistry } from '../../core/commands';
import { normalizeShortcut } from '../../core/shortcuts';

/** The shortcuts of commands that differ from the defaults. */
export type Overrides = Readonly<Record<string, readonly string[]>>;

/**
 * The user's shortcuts and named sets during the dialog. Each change of a shortcut applies at once and can be undone,
 * and Cancel reverts all of them. It neither restores deleted sets nor removes saved ones.
 */
export class ShortcutSets {
  readonly #commands: CommandRegistry;
  readonly #app: App;
  readonly #initial: { readonly overrides: Overrides; readonly name: string };
  readonly #undo: Overrides[] = [];

  constructor(app: App) {
    this.#app = app;
    this.#commands = app.commands;
    this.#initial = { overrides: this.overrides, name: app.prefs.get('shortcutSet') };
  }

  get overrides(): Overrides {
    return Object.fromEntries(structuredClone(this.#commands.overrides));
  }

  get names(): string[] {
    return Object.keys(this.#sets).sort((a, b) => a.localeCompare(b));
  }

  /** The active set. Empty: the default one. */
  get active(): string {
    const name = this.#app.prefs.get('shortcutSet');
    return Object.hasOwn(this.#sets, name) ? name : '';
  }

  /** Whether shortcuts differ from those of the active set. */
  get modified(): boolean {
    return canonical(this.overrides) !== canonical(this.active ? this.#sets[this.active] : {});
  }

  get canUndo(): boolean {
    return this.#undo.length > 0;
  }

  /** Activates a set, or the default shortcuts for an empty name. */
  use(name: string): void {
    this.#pushUndo();
    this.#commands.replaceOverrides(name ? this.#sets[name] : {});
    this.#app.prefs.set('shortcutSet', name);
  }

  save(name: string): void {
    this.#app.prefs.set('shortcutSets', { ...this.#sets, [name]: this.overrides } as never);
    this.#app.prefs.set('shortcutSet', name);
  }

  /** The current shortcuts stay. */
  delete(name: string): void {
    const others = Object.entries(this.#sets).filter(([other]) => other !== name);
    this.#app.prefs.set('shortcutSets', Object.fromEntries(others) as never);
    this.#app.prefs.set('shortcutSet', '');
  }

  /** Replaces the shortcut of a command at `index`, or adds it. Returns the other command that had it before. */
  assign(id: string, index: number, shortcut: string): string | undefined {
    const owner = this.#commands.commandFor(shortcut);
    const keys = [...this.#commands.keysFor(id)];
    keys[Math.min(index, keys.length)] = shortcut;
    const seen = new Set<string>();
    const unique = keys.filter((key) => {
      const normal = normalizeShortcut(key);
      return !seen.has(normal) && seen.add(normal);
    });
    this.#pushUndo();
    this.#commands.setShortcuts(id, unique);
    return owner === id ? undefined : owner;
  }

  clear(id: string): void {
    this.#pushUndo();
    this.#commands.setShortcuts(id, []);
  }

  /**
   * Resets the shortcuts of one command, and takes them from others that have them. Without an id: resets all commands.
   */
  reset(id?: string): void {
    this.#pushUndo();
    if (id !== undefined) this.#commands.setShortcuts(id, this.#commands.defaultKeys(id));
    this.#commands.resetShortcuts(id);
    if (id === undefined) this.#app.prefs.set('shortcutSet', '');
  }

  undo(): void {
    const overrides = this.#undo.pop();
    if (overrides) this.#commands.replaceOverrides(overrides);
  }

  /** Reverts all changes of shortcuts. Sets that were saved or deleted stay so. */
  revertAll(): void {
    // Without a change here, the shortcuts can only differ by those of other tabs.
    if (this.canUndo) this.#commands.replaceOverrides(this.#initial.overrides);
    this.#app.prefs.set('shortcutSet', this.#initial.name);
  }

  get #sets(): Readonly<Record<string, Overrides>> {
    return this.#app.prefs.get('shortcutSets');
  }

  #pushUndo(): void {
    this.#undo.push(this.overrides);
  }
}

function canonical(overrides: Overrides): string {
  return JSON.stringify(Object.entries(overrides).sort(([a], [b]) => a.localeCompare(b)));
}
