import { CanvasSink } from 'mediabunny';
import type { ThreadJob } from '../../engine/threads/serve-jobs';
import { openVideoTrack } from './probe';
import type { ThumbnailsProtocol } from './video-messages';

let trackPromise: ReturnType<typeof openVideoTrack> | undefined;

/** Renders thumbnails of the video until the page cancels. A worker only handles a single video. */
export async function renderThumbnails(
  { file, times, height }: ThumbnailsProtocol['request'],
  job: ThreadJob<ThumbnailsProtocol>,
): Promise<void> {
  const track = await (trackPromise ??= openVideoTrack(file));
  if (!track || track === 'unsupported') throw new Error('The video cannot be shown here.');
  const first = await track.getFirstTimestamp();
  const remainingTimes = times.values();
  const timestamps = times.map((time) => Math.max(first, time));
  // Requested together, since decoding each frame requires the frames before it.
  for await (const frame of new CanvasSink(track, { height }).canvasesAtTimestamps(timestamps)) {
    const thumbnail = frame && (frame.canvas as OffscreenCanvas).transferToImageBitmap();
    if (!(await job.ask({ time: remainingTimes.next().value!, thumbnail }))) return;
  }
}
