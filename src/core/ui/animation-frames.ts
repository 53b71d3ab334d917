/** Wraps an action so that any number of calls run it once, at the next display frame. */
export function oncePerFrame(action: () => void): () => void {
  let pending = false;
  const run = () => {
    pending = false;
    action();
  };
  return () => {
    if (pending) return;
    pending = true;
    requestAnimationFrame(run);
  };
}

/**
 * Throttles the redraws of a panel to one per display frame, and skips them while it is hidden. `show` and `hide` are
 * the methods of the panel. `show` redraws at once.
 */
export function redrawWhileShown(draw: () => void) {
  let shown = false;
  const redraw = oncePerFrame(() => {
    if (shown) draw();
  });
  return {
    redraw,
    show() {
      shown = true;
      draw();
    },
    hide() {
      shown = false;
    },
  };
}
