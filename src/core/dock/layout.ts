/** A group of tabs: panel ids in tab order, and the one on top. */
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

/** How the dock's panels are arranged, in the form in which the settings keep it. */
export type LayoutNode = LayoutGroup | LayoutSplit;

export function createLayoutGroup(tabs: string[], active: string | null = tabs[0] ?? null): LayoutGroup {
  return { t: 'group', tabs, a: active };
}

export function createLayoutRow(children: LayoutNode[], weights = children.map(() => 1)): LayoutSplit {
  return { t: 'row', c: children, s: weights };
}

export function createLayoutColumn(children: LayoutNode[], weights = children.map(() => 1)): LayoutSplit {
  return { t: 'col', c: children, s: weights };
}
