import { loadDspScan } from '../../audio/dsp-scan';
import { defaultFadeCurveValue } from '../../audio/edit-prefs';
import { PeakBudget } from '../../audio/peaks';
import type { App } from '../../core/app';
import type { DocumentChange } from '../../core/documents/document';
import { CrispCanvas } from '../../core/ui/crisp-canvas';
import { openContextMenu } from '../../core/ui/menu';
import { WeakMemo } from '../../core/weak-memo';
import type { MeterLevels } from '../../engine/engine';
import type { SessionDocument } from '../../session/document';
import { moveTrackTo, updateTrack } from '../../session/edits/tracks';
import type { Clip, SessionState } from '../../session/records';
import { GpuCanvas } from '../../timeline/gpu-canvas';
import { pixelsPerUnit } from '../../timeline/lane-wheel';
import { TimelineEditor } from '../../timeline/timeline-editor';
import { trackMenuItems } from '../commands/menus';
import type { Gesture } from '../gestures/gesture';
import type { Box } from '../gestures/select';
import { VideoLane } from '../video/lane';
import { type ClipRect, clipRects } from './clip-rects';
import { clipWaveStrips } from './clip-waves';
import { HeaderColumn } from './header-column';
import { drawLaneBackground } from './lane-background';
import { acceptDrops, type DropHint } from './lane-drop';
import { drawLaneOverlay } from './lane-overlay';
import { handleLanePointer } from './lane-pointer';
import { createLaneWaveRenderer } from './lane-wave-renderer';
import './multitrack-view.css';
import { layOutRows, type Row } from './rows';
import { describeClip, handleSessionKey } from './session-keys';
import { SessionOverview } from './session-overview';
import { rulerStepFrames, type SnapOptions, snapEdges, snapFrame } from './snapping';
import { TextCache } from './text-cache';
import { TracksOverview } from './tracks-overview';

/** The time for computing peaks per display frame, so that the page stays responsive while hours of audio appear. */
const peakBudgetMs = 12;

const texts = {
  role: 'multitrack editor',
  title: 'Multitrack session',
  hint:
    'Multitrack editor. Arrow keys move the playhead, Up and Down select tracks, Tab selects the next clip, ' +
    'Alt+comma and Alt+period nudge clips, Delete removes them.',
};

type LanePart = 'background' | 'wave';

/** The line under the pointer at which the razor would split clips. */
export interface SplitHint {
  readonly frame: number;
  readonly row: Row;
  /** Whether it splits the clips of all tracks. */
  readonly allTracks: boolean;
}

/** The editor of a session. Each visible track is a row, with its header on the left and its clips on the lane. */
export class MultitrackView extends TimelineEditor<SessionDocument, LanePart> {
  rows: readonly Row[] = [];
  /** The height of all rows in layout pixels. */
  contentHeight = 0;
  scrollY = 0;
  /** The clip that was clicked last, and the selection after that click. */
  clickedClip: { readonly id: string; readonly selection: ReadonlySet<string> } | null = null;
  /** The current gesture on the lanes. Meanwhile, the view does not follow the playhead. */
  gesture: Gesture | null = null;
  /** The frame to which a gesture has snapped. */
  snapLine: number | null = null;
  marquee: Box | null = null;
  dropHint: DropHint | null = null;
  splitHint: SplitHint | null = null;

  protected override readonly scrollSetting = 'scrollMulti';
  readonly #background = new CrispCanvas();
  readonly #waves = new GpuCanvas('lane-waves', createLaneWaveRenderer, () => this.invalidate());
  readonly #headerColumn = new HeaderColumn(this);
  readonly #tracksOverview = new TracksOverview(this);
  readonly #videoLane = new VideoLane(this);
  readonly #sessionOverview = new SessionOverview(this.doc);
  readonly #overviewKeys = new WeakMemo<readonly Clip[], symbol>();
  #rects: { readonly key: readonly unknown[]; readonly list: readonly ClipRect[] } = { key: [], list: [] };
  /** The session and the vertical zoom for which the rows were laid out. */
  #rowsState: SessionState | null = null;
  #rowsAmp = 1;
  #budget = new PeakBudget(0);
  readonly #subscriptions: (() => void)[];

  constructor(app: App, doc: SessionDocument) {
    super(app, doc, texts, ['background', 'wave']);
    loadDspScan();
    this.surface.append(this.#background.el, this.#waves.el, this.overlay, this.playheadEl);
    this.el.classList.add('multitrack-view');
    this.el.append(
      this.overview.el,
      this.#headerColumn.tools,
      this.ruler.el,
      this.#videoLane.el,
      this.#headerColumn.el,
      this.#headerColumn.splitter,
      this.surface,
      this.#tracksOverview.el,
    );
    this.#headerColumn.applyWidth();
    handleLanePointer(this);
    acceptDrops(this);
    this.#subscriptions = [
      app.engine.on('meters', (levels) => this.#feedMeters(levels)),
      app.engine.on('input-meter', (peaks) => this.#feedInputMeters(peaks)),
      app.on('take-data', () => this.invalidate('overlay')),
      app.on('active', () => this.#headerColumn.refreshTools()),
      app.on('tool', (tool) => {
        this.surface.style.cursor = tool === 'razor' ? 'crosshair' : '';
        this.splitHint = null;
        // The handles of clips depend on the tool.
        this.invalidate('overlay');
      }),
    ];
    this.syncHeaders();
  }

  /** Cached texts for the name bands of clips. */
  readonly textCache = new TextCache(this.marks);

  /** The overlay canvas above the lanes. */
  get canvas(): CrispCanvas {
    return this.marks;
  }

  /** Whether clips have stretch handles in their upper corners. */
  get stretchHandles(): boolean {
    return this.app.tool === 'move' && this.app.prefs.get('clipStretching');
  }

  /** The minimum distance between the edge of a clip and its fade handle. */
  get fadeInset(): number {
    return this.stretchHandles ? 15 : 4;
  }

  get defaultFadeCurve(): number {
    return defaultFadeCurveValue(this.app);
  }

  rowOf(trackId: string): Row | null {
    return this.rows.find(({ track }) => track.id === trackId) ?? null;
  }

  /** Returns the row at a vertical position on the surface. The row includes its automation lane. */
  rowAt(y: number): Row | null {
    const contentY = y + this.scrollY;
    return this.rows.find(({ top, total }) => contentY >= top && contentY < top + total) ?? null;
  }

  visibleRows(): Row[] {
    const { scrollY, height } = this;
    return this.rows.filter(({ top, total }) => top + total > scrollY && top < scrollY + height);
  }

  /** Updates rows and headers from the displayed session. */
  syncHeaders(): void {
    const { viewState, view } = this.doc;
    this.#rowsAmp = view.amp;
    this.#rowsState = viewState;
    this.rows = layOutRows(viewState, this.#rowsAmp);
    this.contentHeight = this.rows.reduce((sum, { total }) => sum + total, 0);
    this.#headerColumn.sync(this.rows);
    this.#videoLane.sync();
    this.setScroll(this.scrollY);
  }

  setScroll(y: number): void {
    const scroll = Math.min(Math.max(0, y), Math.max(0, this.contentHeight - this.height));
    if (scroll !== this.scrollY) this.invalidate('background', 'wave', 'overlay');
    this.scrollY = scroll;
    this.#headerColumn.scrollTo(scroll);
    this.#tracksOverview.update();
  }

  scrollBy(pixels: number): void {
    this.setScroll(this.scrollY + pixels);
  }

  scrollByWheel(event: WheelEvent): void {
    event.preventDefault();
    this.scrollBy(event.deltaY * pixelsPerUnit(event, this.surface));
  }

  revealTrack(trackId: string): void {
    const row = this.rowOf(trackId);
    if (!row) return;
    if (row.top < this.scrollY) this.setScroll(row.top);
    else if (row.top + row.total > this.scrollY + this.height) {
      this.setScroll(row.top + row.total - this.height);
    }
  }

  /** Changes the height of a track without an undo step. */
  setTrackHeight(trackId: string, height: number, { minimize = false } = {}): void {
    this.doc.amendView((state) => updateTrack(state, trackId, { height, minimized: minimize }));
  }

  /** Shows the drop position of a track that is dragged by its header. */
  showReorder(trackId: string, clientY: number): void {
    this.#headerColumn.showReorder(trackId, clientY);
  }

  /** Moves the dragged track to its drop position, unless the drag was cancelled. */
  finishReorder(cancelled = false): void {
    const move = this.#headerColumn.endReorder();
    const { doc } = this;
    if (move && !cancelled) doc.apply('Move Track', moveTrackTo(doc.state, move.id, move.index));
  }

  trackMenu(trackId: string, x: number, y: number): void {
    this.doc.selectTrack(trackId);
    openContextMenu(this.app, trackMenuItems, x, y, 'Track context menu');
  }

  /** Describes an edit for screen readers. After a nudge, that is the new position. */
  override describeEdit(edit: string): string {
    const { state, sampleRate, clipSelection } = this.doc;
    if (edit === 'Nudge Video Clip' && state.video)
      return `Video starts at ${this.app.formatTime(state.video.start, sampleRate)}`;
    const [clip, ...others] = clipSelection;
    if (edit !== 'Nudge' || !clip) return edit;
    return describeClip(this, clip) + (others.length > 0 ? `, and ${others.length} more` : '');
  }

  /** Disabled during a recording, whose take would no longer align with the other clips. */
  override seek(frame: number, withPreRoll = true): void {
    if (!this.app.multitrack?.growingTake(this.doc)) super.seek(frame, withPreRoll);
  }

  snap(frame: number, options: SnapOptions = {}): number {
    return snapFrame(this, frame, options);
  }

  /** Snaps edges that move together. Returns the distance to the snap target, and its frame. */
  snapDelta(edges: readonly number[], options: Parameters<typeof snapEdges>[2] = {}) {
    return snapEdges(this, edges, options);
  }

  rulerStepFrames(): number {
    return rulerStepFrames(this);
  }

  showSplitHint(hint: SplitHint | null): void {
    if (!hint && !this.splitHint) return;
    this.splitHint = hint;
    this.invalidate('overlay');
  }

  showDrop(hint: DropHint | null): void {
    this.dropHint = hint;
    this.invalidate('overlay');
  }

  /** Releases the GPU resources while another view is displayed. */
  hide(): void {
    this.#waves.release();
    this.invalidate();
  }

  override destroy(): void {
    super.destroy();
    for (const end of this.#subscriptions) end();
    this.#videoLane.destroy();
    this.#waves.release();
  }

  protected override repaint(): void {
    super.repaint();
    this.#headerColumn.headers.redraw();
  }

  protected override onResize(): void {
    this.#background.resize(this.width, this.height);
    this.#waves.resize(this.width, this.height, this.marks.dpr);
    this.#videoLane.layout();
    this.syncHeaders();
    this.#headerColumn.restoreScroll();
  }

  protected override draw(
    dirty: Readonly<Record<LanePart | 'overlay' | 'ruler' | 'overview', boolean>>,
  ): void {
    this.#budget = new PeakBudget(peakBudgetMs);
    if (dirty.background || dirty.wave || dirty.overlay) this.#updateRects();
    const { list } = this.#rects;
    if (dirty.background) drawLaneBackground(this.#background, this, list);
    this.#videoLane.draw(dirty.background);
    if (dirty.wave) this.#waves.open().draw(clipWaveStrips(this, list, this.marks.dpr), this.#budget);
    if (dirty.overlay) drawLaneOverlay(this, list);
    super.draw(dirty);
    if (this.#budget.exceeded) {
      this.overview.invalidatePeaks();
      this.invalidate('wave', 'overview');
    }
    this.#drawHeaders();
  }

  override overviewPeaks(columns: number, frames: number): Float32Array[] {
    return this.#sessionOverview.read(columns, frames, this.#budget);
  }

  override peaksKey(): unknown {
    const { state, poolVersion } = this.doc;
    return this.#overviewKeys.get(state.clips, [poolVersion], () => Symbol());
  }

  protected override onAltWheel(pixels: number): void {
    this.scrollBy(pixels);
  }

  protected override placePlayhead(): void {
    super.placePlayhead();
    this.#videoLane.placePlayhead(this.playhead);
  }

  protected override followPlayhead(): void {
    if (!this.gesture) super.followPlayhead();
  }

  protected override handleKey(event: KeyboardEvent): void {
    // With Alt, the arrow keys are shortcuts: left and right for markers, up and down for clips.
    if (handleSessionKey(this, event) || event.altKey) return;
    if (event.key === 'Escape') {
      this.doc.selectClips([]);
      this.invalidate('overlay');
    }
    super.handleKey(event);
  }

  protected override onDocumentChange(change: DocumentChange): void {
    const { headers } = this.#headerColumn;
    const { tracks, master } = this.doc.viewState;
    switch (change.kind) {
      case 'clip-selection':
        headers.showSelected(this.doc.selectedTrack);
        this.invalidate('background', 'overlay');
        return;
      case 'automation':
        headers.updateValues();
        return;
      case 'selection':
        headers.showSelected(this.doc.selectedTrack);
        this.invalidate('background');
        break;
      case 'cursor':
        headers.updateValues();
        break;
      case 'view':
        if (this.doc.view.amp !== this.#rowsAmp) this.syncHeaders();
        break;
      case 'preview':
        // Most gestures change only clips, which need no new layout.
        if (tracks !== this.#rowsState?.tracks || master !== this.#rowsState.master) this.syncHeaders();
        break;
      case 'rename':
      case 'saved':
        break;
      default:
        this.syncHeaders();
        // The metronome button shows a setting of the session.
        if (this.app.active === this.doc) this.#headerColumn.refreshTools();
    }
    super.onDocumentChange(change);
  }

  protected override onSettingChange(key: string): void {
    super.onSettingChange(key);
    if (key === 'mtHeaderMode') this.#headerColumn.showMode();
    else this.#headerColumn.refreshTools();
  }

  /** Updates the rectangles of visible clips. Cached until the session or the view changes. */
  #updateRects(): void {
    const { doc, rows, scrollY, width, height } = this;
    const key = [doc.viewState, doc.view.start, doc.view.end, rows, scrollY, width, height];
    if (key.every((part, index) => part === this.#rects.key[index])) return;
    this.#rects = { key, list: clipRects(this) };
  }

  #feedMeters(levels: MeterLevels): void {
    if (this.app.active !== this.doc) return;
    this.#headerColumn.headers.feed(levels);
    this.app.requestRender?.();
  }

  #feedInputMeters(peaks: readonly number[]): void {
    if (this.app.active !== this.doc) return;
    this.#headerColumn.headers.feedInput(this.doc, peaks);
    this.app.requestRender?.();
  }

  #drawHeaders(): void {
    const { headers } = this.#headerColumn;
    if (this.app.transport.plays(this.doc)) headers.updateValues();
    if (headers.drawMeters()) this.app.requestRender?.();
  }
}
