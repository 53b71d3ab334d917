import { BlobSource, Input, type InputVideoTrack, MATROSKA, MP4, QTFF, WEBM } from 'mediabunny';
import type { VideoInfo } from '../../session/video';
import { readMatroskaFrameRate } from './matroska-frame-rate';

/** What a file says of its picture. Lengths and rates that are not known are 0. */
export type VideoMetadata = Pick<VideoInfo, 'width' | 'height' | 'duration' | 'fps'>;

/** Recordings of browsers do not say how long they are. Their end is searched for as long as this. */
const maxSearchMs = 3000;

/** The picture of a video file. Null when there is none, and 'unsupported' when it cannot be shown here. */
export async function openVideoTrack(file: Blob): Promise<InputVideoTrack | 'unsupported' | null> {
  const input = new Input({ source: new BlobSource(file), formats: [MP4, QTFF, MATROSKA, WEBM] });
  const track = await input.getPrimaryVideoTrack();
  // Pages that are not served safely cannot ask. There, the picture shows whether it can.
  const isSupported = !track || typeof VideoDecoder === 'undefined' || (await track.canDecode());
  return isSupported ? track : 'unsupported';
}

/** Reads the size, length and frame rate of a video. */
export async function probeVideoMetadata(file: Blob): Promise<VideoMetadata | 'unsupported' | null> {
  const track = await openVideoTrack(file);
  if (!track || track === 'unsupported') return track;
  return {
    width: await track.getDisplayWidth(),
    height: await track.getDisplayHeight(),
    duration: await readDuration(track),
    fps: snapFrameRate(await readFrameRate(file, track)),
  };
}

/** From the first picture on: some files begin a few milliseconds late. */
async function readDuration(track: InputVideoTrack): Promise<number> {
  const timeout = new Promise<null>((resolve) => setTimeout(resolve, maxSearchMs, null));
  const end =
    (await track.getDurationFromMetadata()) ?? (await Promise.race([track.computeDuration(), timeout]));
  return end ? end - (await track.getFirstTimestamp()) : 0;
}

async function readFrameRate(file: Blob, track: InputVideoTrack): Promise<number> {
  const format = await track.input.getFormat();
  if (format === MATROSKA || format === WEBM) return readMatroskaFrameRate(file);
  const { bestGuessFrameRate, probedPacketCount } = await track.computeFrameRateMetrics();
  return probedPacketCount > 1 ? bestGuessFrameRate : 0;
}

const standardRates = [23.976, 24, 25, 29.97, 30, 47.952, 48, 50, 59.94, 60, 119.88, 120];

/** The standard rate that a measured one stands for, else itself to three places. 0 for what is no frame rate. */
export function snapFrameRate(rate: number): number {
  if (!(rate >= 1 && rate <= 300)) return 0;
  return standardRates.find((standard) => Math.abs(standard - rate) < 0.01) ?? Math.round(rate * 1000) / 1000;
}
