import type { VideoMetadata } from './probe';

/** Reads the metadata of a video file. */
export interface ProbeProtocol {
  request: { type: 'probe'; file: Blob };
  /** 'unsupported': this browser can't decode the video. */
  result: VideoMetadata | 'unsupported' | null;
}

/** Renders thumbnails. All jobs of a worker use the same video. */
export interface ThumbnailsProtocol {
  /** `times` are in seconds of the media, `height` is in device pixels. */
  request: { type: 'thumbnails'; file: Blob; times: readonly number[]; height: number };
  /** Null: the video has no frame at this time. */
  part: { time: number; thumbnail: ImageBitmap | null };
  /** Whether to continue. */
  answer: boolean;
}
