import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { isSession } from '../../core/session';
import { oncePerFrame } from '../../core/ui/animation-frames';
import { buildElement, setText } from '../../core/ui/element';
import { createIcon } from '../../core/ui/icons';
import type { SessionDocument } from '../../session/document';
import { clipEnd } from '../../session/queries';
import { activeVideoSource, type VideoSource, videoTimeAt } from '../../session/video';
import { currentVideoZoom } from './commands';
import { openVideo } from './open-video';
import './panel.css';
import { SyncedVideo } from './synced-video';
import { styleTimecode } from './timecode';

/** In seconds. Seeking stops this long before the end of the media, so that a longer clip holds its last frame. */
const endMarginSeconds = 0.001;

const emptyText =
  'Insert a video file into a multitrack session (Multitrack > Insert Files, or drop it on the tracks) to watch it here in sync with the audio.';

/** Shows the video of the active session in sync with its audio. */
export function createVideoPanel(app: App): PanelInstance {
  const { engine, prefs } = app;
  const video = new SyncedVideo(() => {
    resize();
    update(true);
  });
  const timecode = buildElement('div.video-timecode', { 'aria-hidden': true, translate: 'no' });
  const frame = buildElement('div.video-frame', { ondblclick: toggleFullScreen }, video.el, timecode);
  const stage = buildElement('div.video-stage', frame);
  const facts = buildElement('div.video-facts', { translate: 'no' });
  const message = buildElement('div');
  const empty = buildElement('div.empty-state', createIcon('video-off', 24), 'No video', message);
  const el = buildElement('div.video-panel', { role: 'region', ariaLabel: 'Video' }, stage, facts, empty);
  let isShown = false;
  let session: SessionDocument | null = null;
  let source: VideoSource | null = null;

  const followPlayback = oncePerFrame(() => {
    if (!isShown) return;
    update(false);
    if (engine.playing) followPlayback();
  });

  /** Selects the video of the active session. A hidden panel releases its video. */
  function selectVideo(): void {
    const active = isShown ? app.active : null;
    session = isSession(active) && active.viewState.video ? active : null;
    source = session && activeVideoSource(session, session.viewState);
    const opened = session && source && openVideo(session, source);
    video.load(opened?.url ?? null);
    stage.hidden = facts.hidden = !opened;
    empty.hidden = Boolean(opened);
    setText(
      message,
      source
        ? `The video "${source.name}" is offline. Insert the file into the session again to show it here.`
        : emptyText,
    );
    resize();
    update(true);
    followPlayback();
  }

  /** Updates the size of the video and the text with its properties. */
  function resize(): void {
    const zoom = currentVideoZoom(app);
    const width = video.el.videoWidth || source?.width || 0;
    const height = video.el.videoHeight || source?.height || 0;
    const isFitted = zoom.id === 'fit' || !width || !height;
    frame.style.setProperty('--ratio', String(width && height ? width / height : 16 / 9));
    frame.style.width = isFitted ? '' : `${Math.round((width * Number(zoom.id)) / 100)}px`;
    const parts = source && [
      source.name,
      width && height && `${width}×${height}`,
      source.fps && `${source.fps} fps`,
      zoom.label,
    ];
    facts.textContent = facts.title = parts?.filter(Boolean).join(' · ') ?? '';
  }

  function update(force: boolean): void {
    const clip = session?.viewState.video;
    if (!isShown || !session || !clip || !source?.blob) return;
    const { sampleRate } = session;
    const position = app.playhead;
    const time = videoTimeAt(clip, position, sampleRate);
    frame.classList.toggle('outside', time === null);
    timecode.textContent = timecodeText(position, time, sampleRate);
    // Outside of the clip, the nearest frame is preloaded.
    const nearest = Math.min(clipEnd(clip) - 1, Math.max(clip.start, position));
    const duration = video.el.duration || source.duration || Number.POSITIVE_INFINITY;
    const latest = Math.max(0, duration - endMarginSeconds);
    const target = Math.min(latest, videoTimeAt(clip, nearest, sampleRate)!);
    const isPlaying = time !== null && app.transport.plays(session);
    video.follow(target, isPlaying, source.fps, force);
  }

  function timecodeText(position: number, time: number | null, rate: number): string {
    if (!prefs.get('videoTimecode')) return '';
    if (prefs.get('videoTcReference') !== 'source') return app.formatTime(position, rate);
    return time === null ? '' : app.formatTime(Math.round(time * rate), rate);
  }

  function toggleFullScreen(): void {
    if (document.fullscreenElement) void document.exitFullscreen();
    else if (prefs.get('videoFullscreen')) stage.requestFullscreen().catch(() => {});
  }

  app.on('active', selectVideo);
  app.on('doc-change', (document, { kind }) => {
    if (document !== app.active) return;
    if (['edit', 'history', 'preview', 'graph'].includes(kind)) selectVideo();
    else if (kind === 'cursor') update(true);
  });
  app.on('transport', () => {
    update(true);
    followPlayback();
  });
  engine.on('jump', () => update(true));
  app.on('prefs', () => {
    resize();
    styleTimecode(timecode, prefs);
    update(true);
  });
  styleTimecode(timecode, prefs);

  return {
    el,
    show() {
      isShown = true;
      selectVideo();
    },
    hide() {
      isShown = false;
      video.el.pause();
    },
  };
}
