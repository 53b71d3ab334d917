/**
 * Gives an element exactly these children in this order and moves as few of them as it can, since a moved
 * element loses its scroll positions. `fill` runs before what is left over goes, and may take from that.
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

/** Where the browser can, the move leaves the focus and a playing video alone. */
export function moveChild(parent: Element, child: Element, before: Element | null): void {
  const alive = parent.isConnected && child.isConnected && 'moveBefore' in parent;
  if (alive) parent.moveBefore(child, before);
  else parent.insertBefore(child, before);
}
