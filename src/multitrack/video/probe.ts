import { BlobSource, Input, type InputVideoTrack, MATROSKA, MP4, QTFF, WEBM } from 'mediabunny';
import type { VideoInfo } from '../../session/video';
import { readMatroskaFrameRate } from './matroska-frame-rate';

/** The metadata of a video track. Unknown durations and frame rates are 0. */
export type VideoMetadata = Pick<VideoInfo, 'width' | 'height' | 'duration' | 'fps'>;

/** The time limit for finding the end of files without a duration, such as browser recordings. */
const maxSearchMs = 3000;

/**
 * Opens the video track of a file. Returns null if there is none, and 'unsupported' if this browser can't decode it.
 */
export async function openVideoTrack(file: Blob): Promise<InputVideoTrack | 'unsupported' | null> {
  const input = new Input({ source: new BlobSource(file), formats: [MP4, QTFF, MATROSKA, WEBM] });
  const track = await input.getPrimaryVideoTrack();
  // Insecure pages have no `VideoDecoder`. There, playback is tried without a check.
  const isSupported = !track || typeof VideoDecoder === 'undefined' || (await track.canDecode());
  return isSupported ? track : 'unsupported';
}

/** Reads the resolution, duration and frame rate of a video. */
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

/** The duration from the first frame, since some files begin a few milliseconds late. */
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

/**
 * Returns the standard frame rate near a measured one, else the rate rounded to three decimals. 0 for invalid rates.
 */
export function snapFrameRate(rate: number): number {
  if (!(rate >= 1 && rate <= 300)) return 0;
  return standardRates.find((standard) => Math.abs(standard - rate) < 0.01) ?? Math.round(rate * 1000) / 1000;
}
