/** With `accept`, iPhones and iPads hide files with unknown extensions, such as sessions. iPads identify as Macs. */
const hidesUnknownTypes = () => /iPhone|iPad|Mac/.test(navigator.userAgent) && navigator.maxTouchPoints > 0;

/** Opens the browser's file picker. Resolves to an empty list if the user cancels. */
export function chooseFiles({ accept = '', multiple = false }): Promise<File[]> {
  const input = document.createElement('input');
  Object.assign(input, { type: 'file', accept: hidesUnknownTypes() ? '' : accept, multiple, hidden: true });
  document.body.append(input);
  return new Promise<File[]>((resolve) => {
    input.addEventListener('change', () => resolve([...(input.files ?? [])]));
    input.addEventListener('cancel', () => resolve([]));
    input.click();
  }).finally(() => input.remove());
}
