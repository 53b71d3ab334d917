import { serveJobs } from '../../engine/threads/serve-jobs';
import { replaceTags } from '../formats/replace-tags';
import type { RetagProtocol } from './export-messages';

serveJobs<RetagProtocol>(({ file, format, meta, foreign }) => replaceTags[format](file, meta, foreign));
