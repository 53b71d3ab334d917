import { buildElement } from '../core/ui/element';
import { audioFileAccept } from './formats/file-types';

/** File types beside audio that the program opens, each with its dot. Features add theirs when they register. */
export const extraOpenExtensions: string[] = [];

/** What the open pickers offer. */
export function openDialogAccept(): string {
  return [audioFileAccept, ...extraOpenExtensions].join(',');
}

/** Lets the user choose files of this device. An empty list when the user cancels. */
export function pickLocalFiles({
  accept = openDialogAccept(),
  multiple = true,
}: {
  accept?: string;
  multiple?: boolean;
} = {}): Promise<File[]> {
  const input = buildElement('input', { type: 'file', accept, multiple, hidden: true });
  document.body.append(input);
  return new Promise<File[]>((resolve) => {
    input.addEventListener('change', () => resolve([...(input.files ?? [])]));
    input.addEventListener('cancel', () => resolve([]));
    input.click();
  }).finally(() => input.remove());
}
