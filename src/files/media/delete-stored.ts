import type { App } from '../../core/app';
import { isCancellation, isUserError } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { importsFolder } from '../../core/storage-place';
import { reportDeletedFile } from '../replaced-files';
import { cloudParentPath, ombrixSdk } from '../sdk';

/**
 * Deletes a stored file or folder after the storage has asked the user, and a session together with its media. Resolves
 * to false if nothing was deleted.
 */
export async function deleteStored(app: App, path: string): Promise<boolean> {
  const remove = async (others: readonly string[]) => {
    await ombrixSdk()!.fs.delete!(path, ...others);
  };
  try {
    // Each imported file is alone in its folder.
    if (path.startsWith(`${importsFolder}/`)) await remove([cloudParentPath(path)]);
    else if (app.multitrack) await app.multitrack.deleteWithMedia(path, remove);
    else await remove([]);
    reportDeletedFile(app, path);
    return true;
  } catch (error) {
    if (isCancellation(error)) return false;
    if (!isUserError(error)) console.error('[media]', error);
    app.notify(failureText(error, 'This could not be deleted.'), { error: true });
    return false;
  }
}
