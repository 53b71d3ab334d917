/** Wraps an action so that any number of calls run it once, at the next display frame. */
export function oncePerFrame(action: () => void): () => void {
  let pending = false;
  return () => {
    if (pending) return;
    pending = true;
    requestAnimationFrame(() => {
      pending = false;
      action();
    });
  };
}
