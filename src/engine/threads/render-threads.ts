import type { RenderProtocol } from './render-messages';
// Inlined, so that it works without the server.
import RenderWorker from './render-worker?worker&inline';
import { ThreadPool } from './thread-pool';

/**
 * A thread for each processor: with one less, two of eight jobs would share a thread and take twice as long. Created
 * here, since within a rendering function it would keep the audio of the first rendering in memory.
 */
export const renderThreads = new ThreadPool<RenderProtocol>(
  () => new RenderWorker(),
  navigator.hardwareConcurrency || 1,
);
