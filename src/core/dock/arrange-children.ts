/**
 * Sets the children of an element and moves as few of them as possible, since moved elements lose their scroll
 * positions. `fill` runs before surplus children are removed, and may move content out of them.
 */
export function arrangeChildren(parent: Element, wanted: readonly Element[], fill?: () => void): void {
  const kept = new Set(wanted);
  for (const child of [...parent.children]) if (!kept.has(child)) moveChild(parent, child, null);
  wanted.forEach((child, index) => {
    if (parent.children[index] !== child) moveChild(parent, child, parent.children[index] ?? null);
  });
  fill?.();
  while (parent.children.length > wanted.length) parent.lastElementChild!.remove();
}

/** Moves a child. Where the browser supports `moveBefore`, it keeps the focus and continues to play videos. */
export function moveChild(parent: Element, child: Element, before: Element | null): void {
  const canKeepState = parent.isConnected && child.isConnected && 'moveBefore' in parent;
  if (canKeepState) parent.moveBefore(child, before);
  else parent.insertBefore(child, before);
}
