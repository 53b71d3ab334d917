import { openOriginFolder } from '../origin/origin-folder';

/** The folder of the copies, which the page shares with the thread that writes a take. */
export const openFolder = () => openOriginFolder('quavelle-autosave');
