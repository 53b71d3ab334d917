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
 * For panels: redraws at most once a display frame, and not at all while hidden. `show` and `hide` are the
 * panel's own; showing it draws what was missed.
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
