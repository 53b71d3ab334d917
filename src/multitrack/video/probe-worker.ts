import { serveJobs } from '../../engine/threads/serve-jobs';
import { probePicture } from './probe';
import type { ProbeProtocol } from './probe-messages';

serveJobs<ProbeProtocol>(probePicture);
