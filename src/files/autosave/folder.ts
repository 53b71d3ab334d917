import { openOriginFolder } from '../origin/origin-folder';

/** The folder of the copies, which the page shares with the thread that writes a take. */
export const openFolder = () => openOriginFolder('quavelle-autosave');

/** Whether a file is in there. True where the browser does not say. */
export async function hasFile(name: string): Promise<boolean> {
  try {
    await (await openFolder()).getFileHandle(name);
    return true;
  } catch (error) {
    return (error as Error).name !== 'NotFoundError';
  }
}
