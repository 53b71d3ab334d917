import type { App } from '../app';
import type { MenuEntry } from '../ui/menu-items';

/** A living panel. The dock makes it when it is first shown and keeps it until the page closes. */
export interface PanelInstance {
  /**
   * Reaches to the panel's edges. `.toolbar`, `.list`, `.table` and `.empty-state` keep their distance from them; what has none
   * of these classes sets a padding of 8px.
   */
  readonly el: HTMLElement;
  /** Called on every layout of the dock while the panel is visible. */
  show?(): void;
  hide?(): void;
  focus?(): void;
  render?(): void;
}

/** A panel that the dock can place. Workspaces name it by `id`. */
export interface PanelDefinition {
  id: string;
  title: string | ((app: App) => string);
  /** Its name in the Window menu, where that is not the title. */
  label?: string;
  /** One that new windows don't show comes with a script of its own: `async (app) => (await import(...)).create...`. */
  create(app: App): PanelInstance | Promise<PanelInstance>;
  /** What a panel says in new windows, where it has nothing to show. Its script comes after it. */
  hint?: string;
  /** Panels next to which this one opens when the layout does not hold it. */
  near?: string[];
  menu?(app: App): MenuEntry[];
  /** False for the editor, which is always there. */
  closable?: boolean;
}
