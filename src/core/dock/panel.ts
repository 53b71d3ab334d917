import type { App } from '../app';
import type { MenuEntry } from '../ui/menu-items';

/** A panel. The dock creates it when it is first shown, and keeps it until the page closes. */
export interface PanelInstance {
  /**
   * Fills the panel without a padding. `.toolbar`, `.list`, `.table` and `.empty-state` have one of their own; other
   * content sets a padding of 8px.
   */
  readonly el: HTMLElement;
  /** Called on every layout of the dock while the panel is visible. */
  show?(): void;
  hide?(): void;
  focus?(): void;
  render?(): void;
}

/** The definition of a panel. Workspaces refer to it by `id`. */
export interface PanelDefinition {
  id: string;
  title: string | ((app: App) => string);
  /** The name in the Window menu, if that is not the title. */
  label?: string;
  /** Panels that new windows don't show are loaded lazily: `async (app) => (await import(...)).create...`. */
  create(app: App): PanelInstance | Promise<PanelInstance>;
  /** The text of the panel until its script is loaded. */
  hint?: string;
  /** Related panels, next to which this one opens if the layout doesn't contain it. */
  near?: string[];
  menu?(app: App): MenuEntry[];
  /** False for the editor, which can't be closed. */
  closable?: boolean;
}
