import { serveJobs, throttleProgress } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { type GenerateProtocol, generateChannels } from './generate-channels';

serveJobs<GenerateProtocol>((request, job) => {
  const channels = generateChannels(
    request,
    throttleProgress((fraction) => job.tell(fraction), 50),
  );
  return transfer(channels, channels);
});
