import type { Prefs } from '../prefs';
import { createLayoutGroup, type LayoutNode } from './layout';

/** The built-in workspaces in menu order. Each call makes a fresh tree. */
export const builtInWorkspaces = new Map<string, () => LayoutNode>([
  ['Default', () => createLayoutGroup(['editor'])],
]);

/** Narrow windows have one arrangement each. */
export const fixedLayouts: Record<'phone' | 'tablet', () => LayoutNode> = {
  phone: () => createLayoutGroup(['editor']),
  tablet: () => createLayoutGroup(['editor']),
};

/** The well-formed layouts among stored ones, by workspace name. */
export function readLayouts(_stored: unknown): Map<string, LayoutNode> {
  return new Map();
}

export function migrateLayouts(_prefs: Prefs): void {}
