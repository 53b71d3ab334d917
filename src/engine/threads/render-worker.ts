import { RenderJob, type RenderRequest } from './render-job';
import type { RenderCommand, RenderReport } from './render-messages';

/** Runs render jobs, several at a time when they are asked for. */

const jobs = new Map<number, RenderJob>();

self.onmessage = ({ data }: MessageEvent<RenderCommand>) => {
  if (data.type === 'render') void render(data);
  else if (data.type === 'chunk') jobs.get(data.id)?.put(data);
  else if (data.type === 'reuse') jobs.get(data.id)?.reuse(data.channels);
  else jobs.get(data.id)?.cancel();
};

async function render(request: RenderRequest): Promise<void> {
  const { id } = request;
  const job = new RenderJob(request, post);
  jobs.set(id, job);
  try {
    await job.run();
  } catch (error) {
    post({ type: 'error', id, message: error instanceof Error ? error.message : String(error) });
  } finally {
    jobs.delete(id);
  }
}

function post(report: RenderReport, transfer: Transferable[] = []): void {
  self.postMessage(report, { transfer });
}
