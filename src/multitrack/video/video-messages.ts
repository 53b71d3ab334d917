import type { VideoMetadata } from './probe';

/** Reads what a video file says of its picture. */
export interface ProbeProtocol {
  request: { type: 'probe'; file: Blob };
  /** 'unsupported' is what this browser cannot show. */
  result: VideoMetadata | 'unsupported' | null;
}

/** Makes small pictures of a video, which is the same for all jobs of a worker. */
export interface ThumbnailsProtocol {
  /** Times are in seconds of the media, and the height in device pixels. */
  request: { type: 'thumbnails'; file: Blob; times: readonly number[]; height: number };
  /** Null where the video shows nothing. */
  part: { time: number; picture: ImageBitmap | null };
  /** Whether to go on. */
  answer: boolean;
}
