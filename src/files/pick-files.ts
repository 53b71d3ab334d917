import { chooseFiles } from '../host/choose-files';
import { audioFileAccept } from './formats/file-types';

/** Extensions of other files than audio that can be opened, each with its dot. Features register theirs here. */
export const extraOpenExtensions = new Set<string>();

/** The `accept` list of the file pickers for opening. */
export function openDialogAccept(): string {
  return [audioFileAccept, ...extraOpenExtensions].join(',');
}

/** Shows a picker for files of this device. Returns an empty list if the user cancels. */
export function pickLocalFiles({
  accept = openDialogAccept(),
  multiple = true,
}: {
  accept?: string;
  multiple?: boolean;
} = {}): Promise<File[]> {
  return chooseFiles({ accept, multiple });
}
