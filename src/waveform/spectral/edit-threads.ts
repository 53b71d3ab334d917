import { ThreadPool } from '../../engine/threads/thread-pool';
import type { SpectralEditProtocol } from './edit-messages';

let pool: ThreadPool<SpectralEditProtocol> | undefined;

/** The threads that compute edits. */
export async function getEditThreads(): Promise<ThreadPool<SpectralEditProtocol>> {
  // Kept at hand with the page, but not in its first script.
  const { default: EditWorker } = await import('./edit-worker?worker&inline');
  return (pool ??= new ThreadPool(() => new EditWorker()));
}
