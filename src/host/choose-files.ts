/**
 * iPhones and iPads leave out files whose extension they do not know, such as sessions, when they are asked for kinds of
 * files. An iPad says that it is a Mac.
 */
const offersAllKinds = () => /iPhone|iPad|Mac/.test(navigator.userAgent) && navigator.maxTouchPoints > 0;

/** Opens the browser's file chooser. An empty list when the user cancels. */
export function chooseFiles({ accept = '', multiple = false }): Promise<File[]> {
  const input = document.createElement('input');
  Object.assign(input, { type: 'file', accept: offersAllKinds() ? '' : accept, multiple, hidden: true });
  document.body.append(input);
  return new Promise<File[]>((resolve) => {
    input.addEventListener('change', () => resolve([...(input.files ?? [])]));
    input.addEventListener('cancel', () => resolve([]));
    input.click();
  }).finally(() => input.remove());
}
