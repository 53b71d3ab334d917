import { ThreadPool } from '../../engine/threads/thread-pool';
import type { PackProtocol } from './export-messages';
import ExportWorker from './export-worker?worker&inline';
import PackWorker from './pack-worker?worker&inline';
import RetagWorker from './retag-worker?worker&inline';

export const startExportWorker = () => new ExportWorker();

export const startRetagWorker = () => new RetagWorker();

/** What all exports share, however many run at once. */
export const packers = new ThreadPool<PackProtocol>(() => new PackWorker());
