import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { DocumentSource } from '../../core/documents/document';
import { fileExtension, stripExtension } from '../../core/file-names';
import { importsFolder } from '../../core/storage-place';
import { confirmDialog } from '../../core/ui/dialog';
import { announce } from '../../core/ui/toast';
import { runInThread } from '../../engine/threads/thread';
import { videoExtensions } from '../../files/formats/file-types';
import type { SessionDocument } from '../../session/document';
import type { SessionState } from '../../session/records';
import {
  activeVideoSource,
  createVideoClip,
  findOrAddVideoSource,
  setVideoClip,
  type VideoInfo,
  videoMediaFrames,
} from '../../session/video';
import type { InsertedClip } from '../../session-work/media/insert';
import type { ProbeProtocol } from './video-messages';

const attachedVideos = new WeakMap<object, VideoInfo>();
/** Audio documents from videos that this browser can't decode. Removed after the user was notified. */
const unsupportedVideos = new WeakSet<object>();

/** Returns the video from which an audio document was opened. */
export function attachedVideo(document: object): VideoInfo | undefined {
  return attachedVideos.get(document);
}

/** Reads the metadata of a video whose audio was opened. If that fails, the document has no video. */
export async function attachVideoOnOpen(
  _app: App,
  document: AudioDocument,
  blob: Blob,
  name: string,
  source: DocumentSource,
): Promise<void> {
  if (!blob.type.toLowerCase().startsWith('video/') && !videoExtensions.includes(fileExtension(name))) return;
  try {
    const { default: VideoWorker } = await import('./video-worker?worker&inline');
    const metadata = await runInThread<ProbeProtocol>(() => new VideoWorker(), { type: 'probe', file: blob });
    if (metadata === 'unsupported') unsupportedVideos.add(document);
    if (!metadata || metadata === 'unsupported') return;
    // Imported copies are deleted after some time, so sessions embed such videos instead of referring to their path.
    const isPermanent = source.type === 'ombrix' && !source.path?.startsWith(`${importsFolder}/`);
    const path = (isPermanent && source.path) || null;
    const duration = metadata.duration || document.duration;
    attachedVideos.set(document, { ...metadata, duration, blob, name, mime: blob.type, path });
  } catch (error) {
    console.error('[video]', name, error);
  }
}

/**
 * Adds the first video of the inserted files to the video track. If there already is another video, asks whether to
 * replace it.
 */
export async function insertVideoIntoSession(
  app: App,
  session: SessionDocument,
  state: SessionState,
  inserted: readonly InsertedClip[],
): Promise<SessionState> {
  const unsupported = inserted.find(({ doc }) => unsupportedVideos.delete(doc));
  if (unsupported) {
    app.notify(`Only the sound of "${unsupported.doc.name}" was inserted: its picture cannot be shown here.`);
  }
  const entry = inserted.find(({ doc }) => attachedVideos.has(doc));
  const info = entry && attachedVideos.get(entry.doc);
  if (!info) return state;
  const shown = state.video;
  if (shown) {
    if (activeVideoSource(session, state)?.blob === info.blob) return state;
    const replace = await confirmDialog({
      title: 'Replace Video',
      message: `This session already shows the video "${shown.name}". Replace it with "${info.name}"? Its audio is inserted either way.`,
      confirm: 'Replace',
    });
    if (!replace) return state;
  }
  const { start, offset, length } = entry.clip;
  const mediaLength = videoMediaFrames(info, session.sampleRate);
  const isWhole = offset === 0 && Math.abs(mediaLength - length) < session.sampleRate;
  const clip = createVideoClip({
    sourceId: findOrAddVideoSource(session, info),
    name: stripExtension(info.name),
    start,
    offset,
    length: isWhole ? mediaLength : length,
  });
  // Deferred, or the announcement about the clips would replace it.
  setTimeout(announce, 0, `Video ${clip.name} added to the video track`);
  return setVideoClip(state, clip);
}
