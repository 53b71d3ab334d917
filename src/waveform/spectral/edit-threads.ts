import { ThreadPool } from '../../engine/threads/thread-pool';
import type { SpectralEditProtocol } from './edit-messages';

let pool: ThreadPool<SpectralEditProtocol> | undefined;

/** Returns the thread pool for spectral edits, created lazily. */
export async function getEditThreads(): Promise<ThreadPool<SpectralEditProtocol>> {
  // Bundled with the page, so that it works offline, but not in its first script.
  const { default: EditWorker } = await import('./edit-worker?worker&inline');
  return (pool ??= new ThreadPool(() => new EditWorker()));
}
