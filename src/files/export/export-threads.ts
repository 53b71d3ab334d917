import { ThreadPool } from '../../engine/threads/thread-pool';
import EncodeWorker from './encode-worker?worker&inline';
import type { EncodeProtocol } from './export-messages';
import ExportWorker from './export-worker?worker&inline';
import RetagWorker from './retag-worker?worker&inline';

export const startExportWorker = () => new ExportWorker();

export const startRetagWorker = () => new RetagWorker();

/** Shared by all concurrent exports. */
export const encoderThreads = new ThreadPool<EncodeProtocol>(() => new EncodeWorker());
