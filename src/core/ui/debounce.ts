/** Runs `action` once calls have stopped for `delay` milliseconds, with the last call's arguments. */
export function debounce<Arguments extends unknown[]>(
  action: (...args: Arguments) => void,
  delay: number,
): (...args: Arguments) => void {
  let timer: ReturnType<typeof setTimeout>;
  return (...args) => {
    clearTimeout(timer);
    timer = setTimeout(() => action(...args), delay);
  };
}
