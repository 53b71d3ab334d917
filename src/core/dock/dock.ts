import type { App } from '../app';
import { Emitter } from '../emitter';
import { createLayoutGroup, type LayoutNode } from './layout';
import type { PanelInstance } from './panel';

/** The window's main area: panels in groups of tabs, in rows and columns. */
export class Dock extends Emitter<{ change: [] }> {
  readonly app: App;
  readonly root: HTMLElement;
  readonly instances = new Map<string, PanelInstance>();

  constructor(app: App, root: HTMLElement) {
    super();
    this.app = app;
    this.root = root;
  }

  get layout(): LayoutNode {
    return createLayoutGroup([]);
  }

  setLayout(_layout: LayoutNode): void {}

  isOpen(_id: string): boolean {
    return false;
  }

  isVisible(_id: string): boolean {
    return false;
  }

  instance(_id: string): PanelInstance | null {
    return null;
  }

  openPanel(_id: string, _options: { focus?: boolean } = {}): void {}

  closePanel(_id: string): void {}
}
