import type { SessionDocument } from '../../session/document';
import type { VideoSource } from '../../session/video';
import { VideoThumbnails } from './thumbnails';

/** The resources for displaying a video. */
export interface OpenVideo {
  /** An object URL for media elements. */
  readonly url: string;
  readonly thumbnails: VideoThumbnails;
}

const openVideos = new WeakMap<SessionDocument, Map<string, OpenVideo>>();

/**
 * Returns the cached resources of a session's video, or creates them. They are released when the session closes. Null
 * if the media is offline.
 */
export function openVideo(session: SessionDocument, { id, blob }: VideoSource): OpenVideo | null {
  if (!blob) return null;
  let videos = openVideos.get(session);
  if (!videos) {
    videos = new Map();
    openVideos.set(session, videos);
    session.once('close', () => closeVideos(session));
  }
  let video = videos.get(id);
  if (!video) {
    video = { url: URL.createObjectURL(blob), thumbnails: new VideoThumbnails(blob) };
    videos.set(id, video);
  }
  return video;
}

function closeVideos(session: SessionDocument): void {
  for (const { url, thumbnails } of openVideos.get(session)?.values() ?? []) {
    thumbnails.dispose();
    URL.revokeObjectURL(url);
  }
  openVideos.delete(session);
}
