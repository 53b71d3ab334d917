import type { App } from '../../core/app';
import type { DocumentChange } from '../../core/documents/document';
import { CrispCanvas } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import type { SessionDocument } from '../../session/document';
import { updateTrack } from '../../session/edits/tracks';
import { SurfacePointer } from '../../timeline/surface-pointer';
import { TimelineEditor } from '../../timeline/timeline-editor';
import { MoveClips } from '../gestures/move-clips';
import { clipRects } from './clip-rects';
import { drawLanes } from './lanes';
import './multitrack-view.css';
import { layOutRows, type Row } from './rows';

const texts = {
  role: 'multitrack editor',
  title: 'Multitrack session',
  hint:
    'Multitrack editor. Arrow keys move the playhead, Up and Down select tracks, Tab selects the next clip, ' +
    'Alt+comma and Alt+period nudge clips, Delete removes them.',
};

/** The editor of a session: a row for each visible track, with its header on the left and its clips on the lane. */
export class MultitrackView extends TimelineEditor<SessionDocument, 'lanes'> {
  rows: readonly Row[] = [];
  /** Of all rows, in layout pixels. */
  contentHeight = 0;
  scrollY = 0;

  protected override readonly scrollSetting = 'scrollMulti';
  readonly #lanes = new CrispCanvas();
  readonly #headers = buildElement('div.track-headers');

  constructor(app: App, doc: SessionDocument) {
    super(app, doc, texts, ['lanes']);
    this.surface.append(this.#lanes.el, this.overlay, this.playheadEl);
    this.el.classList.add('multitrack-view');
    const column = buildElement('div.header-column', { role: 'group', ariaLabel: 'Tracks' }, this.#headers);
    this.el.append(this.overview.el, buildElement('div.head-tools'), this.ruler.el, column, this.surface);
    new SurfacePointer(this, {
      press: (event) => this.#press(event),
      hover: () => {},
      leave: () => {},
      openMenu: () => {},
    });
    this.syncHeaders();
  }

  rowOf(trackId: string): Row | null {
    return this.rows.find(({ track }) => track.id === trackId) ?? null;
  }

  /** The row at a height on the surface, its automation lane included. */
  rowAt(y: number): Row | null {
    const place = y + this.scrollY;
    return this.rows.find(({ top, total }) => place >= top && place < top + total) ?? null;
  }

  rowsInSight(): Row[] {
    const { scrollY, height } = this;
    return this.rows.filter(({ top, total }) => top + total > scrollY && top < scrollY + height);
  }

  /** Brings rows and headers in step with the session as it is shown. */
  syncHeaders(): void {
    this.rows = layOutRows(this.doc.viewState, this.doc.view.amp);
    this.contentHeight = this.rows.reduce((sum, { total }) => sum + total, 0);
    this.#headers.replaceChildren(
      ...this.rows.map(({ track, total }) =>
        buildElement('div.track-header', { style: { height: `${total}px` } }, track.name),
      ),
    );
    this.setScroll(this.scrollY);
  }

  setScroll(y: number): void {
    this.scrollY = Math.min(Math.max(0, y), Math.max(0, this.contentHeight - this.height));
    this.#headers.style.translate = `0 ${-Math.round(this.scrollY)}px`;
    this.invalidate('lanes', 'overlay');
  }

  scrollBy(pixels: number): void {
    this.setScroll(this.scrollY + pixels);
  }

  revealTrack(trackId: string): void {
    const row = this.rowOf(trackId);
    if (!row) return;
    if (row.top < this.scrollY) this.setScroll(row.top);
    else if (row.top + row.total > this.scrollY + this.height)
      this.setScroll(row.top + row.total - this.height);
  }

  /** Heights are nothing to undo. */
  setTrackHeight(trackId: string, height: number, { minimize = false } = {}): void {
    this.doc.amendView((state) => updateTrack(state, trackId, { height, minimized: minimize }));
  }

  snap(frame: number): number {
    return Math.round(frame);
  }

  protected override arrange(): void {
    this.#lanes.resize(this.width, this.height);
    this.syncHeaders();
  }

  protected override draw(dirty: Parameters<TimelineEditor<SessionDocument, 'lanes'>['draw']>[0]): void {
    if (dirty.lanes) drawLanes(this.#lanes, this);
    super.draw(dirty);
  }

  protected override readOverview(columns: number): Float32Array[] {
    return [new Float32Array(columns * 2)];
  }

  protected override turnWithAlt(pixels: number): void {
    this.scrollBy(pixels);
  }

  protected override followDocument(change: DocumentChange): void {
    const { kind } = change;
    if (['edit', 'history', 'preview', 'graph', 'view'].includes(kind)) this.syncHeaders();
    super.followDocument(change);
  }

  #press(event: PointerEvent) {
    this.focus();
    const { x, y } = this.pointIn(event);
    const under = clipRects(this).findLast(
      ({ left, right, boxTop, boxHeight }) =>
        x >= left && x <= right && y >= boxTop && y <= boxTop + boxHeight,
    );
    if (!under) {
      this.doc.selectClips([]);
      this.seek(this.frameAt(x));
      return undefined;
    }
    if (!this.doc.selectedClips.has(under.clip.id)) this.doc.selectClips([under.clip.id]);
    return new MoveClips(this, event, under);
  }
}
