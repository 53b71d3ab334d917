import { serveJobs, type ThreadJob } from '../../engine/threads/serve-jobs';
import { probePicture } from './probe';
import { drawPictures } from './render-thumbnails';
import type { PicturesProtocol, ProbeProtocol } from './video-messages';

serveJobs<ProbeProtocol | PicturesProtocol>((request, job) =>
  request.type === 'probe'
    ? probePicture(request.file)
    : drawPictures(request, job as ThreadJob<PicturesProtocol>),
);
