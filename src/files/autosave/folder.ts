import { openOriginFolder } from '../origin/origin-folder';

/** The folder of the copies, used by the page and the thread that writes takes. */
export const openFolder = () => openOriginFolder('quavelle-autosave');

/** Whether a file exists in the folder. True if the browser can't determine it. */
export async function hasFile(name: string): Promise<boolean> {
  try {
    await (await openFolder()).getFileHandle(name);
    return true;
  } catch (error) {
    return (error as Error).name !== 'NotFoundError';
  }
}
