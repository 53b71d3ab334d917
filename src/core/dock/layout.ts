import { isRecord } from '../setting-validators';

/** A group of tabs: the panel ids in tab order, and the active one. */
export interface LayoutGroup {
  t: 'group';
  tabs: string[];
  a: string | null;
}

/** Children side by side ("row") or stacked ("col"), each as large as its weight in `s`. */
export interface LayoutSplit {
  t: 'row' | 'col';
  c: LayoutNode[];
  s: number[];
}

/** The layout of the dock, in the form in which the settings store it. */
export type LayoutNode = LayoutGroup | LayoutSplit;

/** The drop position of a panel: beside a group, or in it as another tab. */
export type DropSide = 'left' | 'right' | 'top' | 'bottom' | 'center';

export function createLayoutGroup(tabs: string[], active: string | null = tabs[0] ?? null): LayoutGroup {
  return { t: 'group', tabs, a: active };
}

export function createLayoutRow(children: LayoutNode[], weights = children.map(() => 1)): LayoutSplit {
  return { t: 'row', c: children, s: weights };
}

export function createLayoutColumn(children: LayoutNode[], weights = children.map(() => 1)): LayoutSplit {
  return { t: 'col', c: children, s: weights };
}

/** Returns the valid parts of a stored layout, or null if there are none. */
export function readLayout(stored: unknown): LayoutNode | null {
  if (!isRecord(stored)) return null;
  if (stored.t === 'group') {
    if (!Array.isArray(stored.tabs)) return null;
    const tabs = stored.tabs.filter((id) => typeof id === 'string');
    return createLayoutGroup(tabs, tabs.find((id) => id === stored.a) ?? tabs[0]);
  }
  if ((stored.t !== 'row' && stored.t !== 'col') || !Array.isArray(stored.c)) return null;
  const weights = Array.isArray(stored.s) ? stored.s : [];
  const children = stored.c
    .map((child, index) => ({ node: readLayout(child), weight: weights[index] }))
    .filter((child): child is { node: LayoutNode; weight: unknown } => child.node !== null);
  if (children.length === 0) return null;
  return {
    t: stored.t,
    c: children.map(({ node }) => node),
    s: children.map(({ weight }) => (isWeight(weight) ? weight : 1)),
  };
}

/** All groups in depth-first order, from the top left on. */
export function layoutGroups(node: LayoutNode): LayoutGroup[] {
  return node.t === 'group' ? [node] : node.c.flatMap(layoutGroups);
}

/**
 * Normalizes a layout in place. Removes unknown and duplicate panels and empty groups, and merges splits within a split
 * of the same direction and those with a single child. Returns null if no panel is left.
 */
export function normalizeLayout(
  node: LayoutNode,
  known: { has(id: string): boolean },
  placed = new Set<string>(),
): LayoutNode | null {
  if (node.t === 'group') {
    node.tabs = node.tabs.filter((id) => known.has(id) && !placed.has(id) && placed.add(id));
    if (node.a === null || !node.tabs.includes(node.a)) node.a = node.tabs[0] ?? null;
    return node.a === null ? null : node;
  }
  const children: LayoutNode[] = [];
  const weights: number[] = [];
  node.c.forEach((child, index) => {
    const weight = isWeight(node.s[index]) ? node.s[index] : 1;
    const normalized = normalizeLayout(child, known, placed);
    if (normalized?.t === node.t) {
      const total = normalized.s.reduce((sum, inner) => sum + inner, 0);
      children.push(...normalized.c);
      weights.push(...normalized.s.map((inner) => (weight * inner) / total));
    } else if (normalized) {
      children.push(normalized);
      weights.push(weight);
    }
  });
  node.c = children;
  node.s = weights;
  return children.length > 1 ? node : (children[0] ?? null);
}

/** Inserts a group beside another, in place. Returns the tree, whose root may be new. */
export function insertBeside(
  tree: LayoutNode,
  target: LayoutGroup,
  added: LayoutGroup,
  side: Exclude<DropSide, 'center'>,
): LayoutNode {
  const direction = side === 'left' || side === 'right' ? 'row' : 'col';
  const first = side === 'left' || side === 'top';
  const parent = findParent(tree, target);
  const index = parent?.c.indexOf(target) ?? 0;
  if (parent?.t === direction) {
    const half = parent.s[index] / 2;
    parent.c.splice(first ? index : index + 1, 0, added);
    parent.s.splice(index, 1, half, half);
    return tree;
  }
  const split: LayoutSplit = { t: direction, c: first ? [added, target] : [target, added], s: [1, 1] };
  if (!parent) return split;
  parent.c[index] = split;
  return tree;
}

function findParent(tree: LayoutNode, wanted: LayoutNode): LayoutSplit | undefined {
  if (tree.t === 'group') return undefined;
  if (tree.c.includes(wanted)) return tree;
  for (const child of tree.c) {
    const parent = findParent(child, wanted);
    if (parent) return parent;
  }
  return undefined;
}

function isWeight(value: unknown): value is number {
  return typeof value === 'number' && value > 0 && Number.isFinite(value);
}
