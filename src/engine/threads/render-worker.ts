import { RenderJob } from './render-job';
import type { RenderProtocol } from './render-messages';
import { serveJobs } from './serve-jobs';

serveJobs<RenderProtocol>((request, job) => new RenderJob(request, job).run());
