import { ThreadPool } from '../../engine/threads/thread-pool';
import type { SpectralEditProtocol } from './edit-messages';

let threads: Promise<ThreadPool<SpectralEditProtocol>> | undefined;

/** The threads that compute edits. After a failure the next edit tries again. */
export function startThreads(): Promise<ThreadPool<SpectralEditProtocol>> {
  // Kept at hand with the page, but not in its first script.
  threads ??= import('./edit-worker?worker&inline').then(
    ({ default: EditWorker }) => new ThreadPool(() => new EditWorker()),
    (error) => {
      threads = undefined;
      throw error;
    },
  );
  return threads;
}
