import { serveJobs, type ThreadJob } from '../../engine/threads/serve-jobs';
import { probeVideoMetadata } from './probe';
import { renderThumbnails } from './render-thumbnails';
import type { ProbeProtocol, ThumbnailsProtocol } from './video-messages';

serveJobs<ProbeProtocol | ThumbnailsProtocol>((request, job) =>
  request.type === 'probe'
    ? probeVideoMetadata(request.file)
    : renderThumbnails(request, job as ThreadJob<ThumbnailsProtocol>),
);
