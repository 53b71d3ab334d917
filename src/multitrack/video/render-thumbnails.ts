import { CanvasSink } from 'mediabunny';
import type { ThreadJob } from '../../engine/threads/serve-jobs';
import { openTrack } from './probe';
import type { PicturesProtocol } from './video-messages';

let opened: ReturnType<typeof openTrack> | undefined;

/** Draws small pictures of the video that this thread is for, until the page wants others. */
export async function drawPictures(
  { file, times, height }: PicturesProtocol['request'],
  job: ThreadJob<PicturesProtocol>,
): Promise<void> {
  const track = await (opened ??= openTrack(file));
  if (!track || track === 'unsupported') throw new Error('The video cannot be shown here.');
  const first = await track.getFirstTimestamp();
  const left = times.values();
  const places = times.map((time) => Math.max(first, time));
  // All at once, since each needs what lies before it decoded.
  for await (const frame of new CanvasSink(track, { height }).canvasesAtTimestamps(places)) {
    const picture = frame && (frame.canvas as OffscreenCanvas).transferToImageBitmap();
    if (!(await job.ask({ time: left.next().value!, picture }))) return;
  }
}
