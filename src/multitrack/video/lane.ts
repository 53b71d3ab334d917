import { CrispCanvas, placeMark } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { openContextMenu } from '../../core/ui/menu';
import type { MenuEntry } from '../../core/ui/menu-items';
import { clipEnd } from '../../session/queries';
import type { VideoClip } from '../../session/records';
import { activeVideoSource, moveVideoClip } from '../../session/video';
import { handleLaneWheel } from '../../timeline/lane-wheel';
import { SurfacePointer } from '../../timeline/surface-pointer';
import { acceptDrops } from '../view/lane-drop';
import type { MultitrackView } from '../view/multitrack-view';
import { TextCache } from '../view/text-cache';
import { drawVideoLane } from './draw-lane';
import { VideoGesture, type VideoPart } from './gesture';
import './lane.css';
import { openVideo } from './open-video';
import type { VideoThumbnails } from './thumbnails';

const trimPixels = 6;
const tolerancePixels = 2;
/** The frame rate for videos without this metadata. */
const defaultFrameRate = 25;

// biome-ignore format: a line holds what belongs together in the menu
const menuItems: readonly MenuEntry[] = [
  'video.toPlayhead', 'video.toStart', 'video.lock',
  '-',
  'video.remove',
  '-',
  'video.showPanel',
];

/** The video track above the other tracks, with thumbnails along the timeline. Hidden without a video. */
export class VideoLane {
  readonly #view: MultitrackView;
  readonly #canvas = new CrispCanvas();
  readonly #textCache = new TextCache(this.#canvas);
  readonly #playhead = buildElement('div.playhead');
  readonly #lane = buildElement(
    'div.video-pictures',
    { tabIndex: 0, role: 'group', 'aria-roledescription': 'video track' },
    this.#canvas.el,
    this.#playhead,
  );
  readonly #name = buildElement('span.video-name', { translate: 'no' });
  readonly el: HTMLElement;
  /** Whether the video clip is selected. Selecting other clips deselects it. */
  #isSelected = false;
  #thumbnails: VideoThumbnails | null = null;
  #unsubscribeThumbnails: (() => void) | undefined;
  #isOutdated = true;
  readonly #unsubscribe: () => void;

  constructor(view: MultitrackView) {
    this.#view = view;
    const { app, doc } = view;
    const showPanel = () => app.commands.run('video.showPanel');
    this.el = buildElement(
      'div.video-lane',
      { hidden: true },
      buildElement(
        'div.video-head',
        createIcon('film', 14),
        buildElement('span', 'Video'),
        this.#name,
        buildIconButton('monitor-play', 'Show Video Panel', { size: 14, onclick: showPanel }),
      ),
      buildElement('div'),
      this.#lane,
      buildElement('div'),
    );
    this.#handlePointer();
    this.#lane.addEventListener(
      'wheel',
      (event) => handleLaneWheel(view, event, (pixels) => view.scrollBy(pixels)),
      { passive: false },
    );
    this.#lane.addEventListener('keydown', (event) => this.#handleKey(event));
    acceptDrops(view, this.#lane, () => doc.trackSelection ?? undefined);
    this.#unsubscribe = doc.on('change', () => {
      if (doc.selectedClips.size > 0) this.#select(false);
    });
  }

  get #clip(): VideoClip | undefined {
    return this.#view.doc.viewState.video;
  }

  /** Updates the name and visibility from the displayed session. */
  sync(): void {
    const clip = this.#clip;
    this.el.hidden = !clip;
    if (!clip) this.#isSelected = false;
    const name = clip?.name ?? '';
    if (name !== this.#name.textContent) this.#name.textContent = this.#name.title = name;
    this.#lane.ariaLabel = clip ? `Video track: ${name}${clip.locked ? ', locked' : ''}` : 'Video track';
  }

  layout(): void {
    this.#canvas.resize(this.#view.width, this.#lane.clientHeight);
    this.#isOutdated = true;
  }

  /** Redraws the lane if the view, the clip or the thumbnails have changed. */
  draw(isOutdated: boolean): void {
    const clip = this.#clip;
    if (!clip || this.#canvas.height === 0 || !(isOutdated || this.#isOutdated)) return;
    const { doc } = this.#view;
    const source = activeVideoSource(doc, doc.viewState);
    this.#setThumbnails((source && openVideo(doc, source)?.thumbnails) ?? null);
    this.#isOutdated = false;
    const shown = { clip, source, thumbnails: this.#thumbnails, selected: this.#isSelected };
    drawVideoLane(this.#canvas, this.#textCache, this.#view, shown);
  }

  placePlayhead(frame: number): void {
    if (this.#clip) placeMark(this.#playhead, this.#view.xOf(frame), this.#canvas);
  }

  destroy(): void {
    this.#unsubscribe();
    this.#unsubscribeThumbnails?.();
  }

  #setThumbnails(thumbnails: VideoThumbnails | null): void {
    if (thumbnails === this.#thumbnails) return;
    this.#unsubscribeThumbnails?.();
    this.#thumbnails = thumbnails;
    this.#unsubscribeThumbnails = thumbnails?.on('change', () => this.#redraw());
  }

  #redraw(): void {
    this.#isOutdated = true;
    this.#view.app.requestRender?.();
  }

  #select(selected: boolean): void {
    if (selected === this.#isSelected) return;
    if (selected && this.#view.doc.selectedClips.size > 0) this.#view.doc.selectClips([]);
    this.#isSelected = selected;
    this.#redraw();
  }

  #partAt(x: number): VideoPart | null {
    const clip = this.#clip;
    if (!clip) return null;
    const [left, right] = [clip.start, clipEnd(clip)].map((frame) => this.#view.xOf(frame));
    if (x < left - tolerancePixels || x > right + tolerancePixels) return null;
    const trimZone = Math.min(trimPixels, (right - left) / 4);
    if (x - left <= trimZone) return 'in';
    return right - x <= trimZone ? 'out' : 'body';
  }

  #handlePointer(): void {
    const view = this.#view;
    const lane = this.#lane;
    const surface = {
      app: view.app,
      doc: view.doc,
      surface: lane,
      get width() {
        return view.width;
      },
      pointIn: (event: MouseEvent) => view.pointIn(event),
      frameAt: (x: number) => view.frameAt(x),
      extendSelectionTo: (frame: number) => view.extendSelectionTo(frame),
    };
    new SurfacePointer(surface, {
      press: (event) => {
        lane.focus({ preventScroll: true });
        const { x } = view.pointIn(event);
        const part = this.#partAt(x);
        this.#select(part !== null);
        if (!part) view.seek(view.snap(Math.max(0, view.frameAt(x)), { moves: 'playhead' }));
        if (!part) return undefined;
        // A locked clip can't be dragged, but a long press opens its menu.
        return this.#clip?.locked ? { started: false } : new VideoGesture(view, event, part);
      },
      hover: (event) => {
        const part = this.#clip?.locked ? null : this.#partAt(view.pointIn(event).x);
        lane.style.cursor = part === 'body' ? 'grab' : part ? 'ew-resize' : '';
      },
      leave: () => {},
      openMenu: (event) => {
        if (!this.#partAt(view.pointIn(event).x)) return;
        this.#select(true);
        openContextMenu(view.app, menuItems, event.clientX, event.clientY, 'Video clip context menu');
      },
    });
  }

  #handleKey(event: KeyboardEvent): void {
    const { key, shiftKey, repeat } = event;
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[key];
    if (event.ctrlKey || event.metaKey || event.altKey || !this.#clip) return;
    if (direction) {
      if (!repeat) this.#view.doc.endGesture();
      this.#nudge(direction, shiftKey);
    } else if ((key === 'Delete' || key === 'Backspace') && this.#isSelected) {
      this.#view.app.commands.run('video.remove');
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** Moves the clip by a video frame, or by a second. */
  #nudge(direction: number, bySecond: boolean): void {
    const { doc } = this.#view;
    const { state, sampleRate } = doc;
    this.#select(true);
    const frameRate = activeVideoSource(doc)?.fps || defaultFrameRate;
    const next = moveVideoClip(state, direction * (bySecond ? sampleRate : sampleRate / frameRate));
    doc.apply('Nudge Video Clip', next, { coalesce: 'nudge' });
  }
}
