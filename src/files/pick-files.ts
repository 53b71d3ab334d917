import { chooseFiles } from '../host/choose-files';
import { audioFileAccept } from './formats/file-types';

/** File types beside audio that the program opens, each with its dot. Features add theirs when they register. */
export const extraOpenExtensions = new Set<string>();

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
  return chooseFiles({ accept, multiple });
}
