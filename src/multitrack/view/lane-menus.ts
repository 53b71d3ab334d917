import type { App } from '../../core/app';
import { clamp } from '../../core/numbers';
import { openContextMenu } from '../../core/ui/menu';
import { deleteSelectedKeys } from '../commands/delete-keys';
import { clipMenuItems, laneMenuItems } from '../commands/menus';
import { type Hit, isClipHit } from '../gestures/hit-test';
import { clipRects } from './clip-rects';
import type { MultitrackView } from './multitrack-view';
import { minRowHeight } from './rows';

/** Opens the context menu of the element under the pointer. */
export function openMenuAt(view: MultitrackView, hit: Hit, event: MouseEvent): void {
  const { app, doc } = view;
  const { clientX: x, clientY: y } = event;
  if (hit.part === 'none') return;
  if (hit.part === 'key' || hit.part === 'autoKey') {
    const owner = hit.part === 'key' ? hit.rect.clip.id : hit.row.track.id;
    doc.selectedKeys = { owner, param: hit.param, indices: new Set([hit.index]) };
    view.invalidate('overlay');
    const remove = { label: 'Delete Keyframe', run: () => deleteSelectedKeys(doc) };
    openContextMenu(app, [remove], x, y, 'Keyframe');
  } else if (isClipHit(hit)) {
    const { id } = hit.rect.clip;
    if (!doc.selectedClips.has(id)) doc.selectClips([id]);
    openClipMenu(app, x, y);
  } else {
    doc.selectTrack(hit.row.track.id);
    openLaneMenu(app, x, y, view.frameAt(view.pointIn(event).x));
  }
}

/** Opens the context menu of the selected clips or, without any, of the selected track. It appears beside them. */
export function openMenuOfSelection(view: MultitrackView): void {
  const { app, doc, height } = view;
  const { left, top } = view.surface.getBoundingClientRect();
  const rect = clipRects(view).find(({ clip }) => doc.selectedClips.has(clip.id));
  const row = rect?.row ?? view.rowOf(doc.selectedTrack ?? '');
  const x = left + Math.max(0, rect?.left ?? 0);
  const y = top + clamp((row?.top ?? 0) - view.scrollY + minRowHeight, 0, height);
  if (doc.selectedClips.size > 0) openClipMenu(app, x, y);
  else openLaneMenu(app, x, y);
}

function openClipMenu(app: App, x: number, y: number): void {
  openContextMenu(app, clipMenuItems, x, y, 'Clip context menu');
}

function openLaneMenu(app: App, x: number, y: number, frame?: number): void {
  openContextMenu(app, laneMenuItems(frame), x, y, 'Track context menu');
}
