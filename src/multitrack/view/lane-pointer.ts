import type { SessionState } from '../../session/records';
import { isRemixed } from '../../session/remix/settings';
import { SurfacePointer } from '../../timeline/surface-pointer';
import { AdjustClipGain, AdjustFade } from '../gestures/adjust-clip';
import { Gesture, hasModifier, isFine } from '../gestures/gesture';
import { type ClipHit, type Hit, hitTest, isClipHit } from '../gestures/hit-test';
import { MoveClips } from '../gestures/move-clips';
import { MoveAutomationKeyframe, MoveClipKeyframe } from '../gestures/move-keyframe';
import { Marquee, SelectTime } from '../gestures/select';
import { SplitClips } from '../gestures/split';
import { RemixToLength, StretchClip } from '../gestures/stretch-clip';
import { SlipClip, TrimClip } from '../gestures/trim-clip';
import { openMenuAt, openMenuOfSelection } from './lane-menus';
import type { MultitrackView } from './multitrack-view';

/** Handles the pointer on the lanes. The active tool and the element under the pointer determine the gesture. */
export function handleLanePointer(view: MultitrackView): void {
  /** The clip of the last click without modifier keys. A double-click opens its source. */
  let lastClickedClip: string | null = null;
  /** The session state with the envelope point that the last click has added. */
  let stateWithNewPoint: SessionState | null = null;
  const { doc } = view;
  const readSelection = () => {
    const { selectedClips, selectedTrack, selectedKeys, focusClipId } = doc;
    return { selectedClips, selectedTrack, selectedKeys, focusClipId };
  };
  let selectionBeforePress = readSelection();
  const pointer = new SurfacePointer(view, {
    press(event) {
      selectionBeforePress = readSelection();
      view.focus();
      const { x, y } = view.pointIn(event);
      const isTouch = event.pointerType === 'touch';
      const target = hitTest(view, x, y, isTouch);
      const clip = isClipHit(target) ? target.rect.clip.id : null;
      // With a modifier key, clicks select several clips, or copy the clip.
      const isPlain = !hasModifier(event) && !event.altKey;
      const isDoubleClick = pointer.countClicks(event) === 2 && isPlain && clip === lastClickedClip;
      // The volume line runs through the middle of a clip, where a finger drags the clip and a double-click opens its
      // source.
      const lineHit = target.part === 'line' ? target : null;
      const hit: Hit = lineHit && (isTouch || isDoubleClick) ? { ...lineHit, part: 'body' } : target;
      const isBody = isBodyHit(hit);
      lastClickedClip = isPlain && (isBody || lineHit) ? clip : null;
      const gesture = createGesture(view, event, hit);
      if (!gesture || clip === null || view.app.tool === 'razor') return gesture;
      const { onClick } = gesture;
      const wasSelected = selectionBeforePress.selectedClips.has(clip);
      const addedPoint = doc.state === stateWithNewPoint;
      stateWithNewPoint = null;
      if (isDoubleClick && (isBody || addedPoint)) {
        gesture.onClick = () => {
          // The first click of this double-click added an envelope point.
          if (addedPoint && doc.history.undo()) doc.history.dropRedo();
          view.app.commands.run('clip.editSource', { id: clip });
        };
      } else if (lineHit) {
        gesture.onClick = () => {
          const { state } = doc;
          if (isTouch) new MoveClipKeyframe(view, event, lineHit).end(event);
          else onClick(event);
          if (doc.state !== state) stateWithNewPoint = doc.state;
        };
      } else if (isBody) {
        gesture.onClick = () => {
          onClick(event);
          // Selected clips can also be dragged with a modifier key held. Only a click deselects them.
          if (wasSelected && hasModifier(event)) doc.selectClips([clip], 'toggle');
          else if (view.app.prefs.get('clipsToFront')) doc.raiseClips([clip]);
          view.clickedClip = isPlain ? { id: clip, selection: doc.selectedClips } : null;
        };
      }
      return gesture;
    },
    hover(event) {
      const { x, y } = view.pointIn(event);
      const hit = hitTest(view, x, y);
      view.surface.style.cursor = cursorFor(view, hit, event);
      const isOnClip = view.app.tool === 'razor' && isClipHit(hit);
      const frame = isOnClip ? view.snap(view.frameAt(x), { off: isFine(event) }) : null;
      view.showSplitHint(frame === null ? null : { frame, row: hit.row!, allTracks: event.shiftKey });
    },
    leave: () => view.showSplitHint(null),
    pinch() {
      Object.assign(doc, selectionBeforePress);
      doc.emit('change', { kind: 'clip-selection' });
    },
    scrollRows: (pixels) => view.scrollBy(pixels),
    openMenu(event) {
      const { x, y } = view.pointIn(event);
      // The menu key reports no button. It opens the menu of the selection.
      if (event.button < 0) openMenuOfSelection(view);
      else openMenuAt(view, hitTest(view, x, y, (event as PointerEvent).pointerType === 'touch'), event);
    },
  });
}

function createGesture(view: MultitrackView, event: PointerEvent, hit: Hit): Gesture | undefined {
  const { doc, app } = view;
  const { tool } = app;
  if (hit.part === 'none') {
    doc.selectClips([]);
    return undefined;
  }
  doc.selectTrack(hit.row.track.id);
  if (hit.part === 'auto') return new Gesture(view, event);
  // Delete acts on the element that was pressed last.
  doc.selectedKeys = null;
  if (hit.part === 'autoKey' || hit.part === 'autoLine') return new MoveAutomationKeyframe(view, event, hit);
  if (!isClipHit(hit)) {
    if (!hasModifier(event)) doc.selectClips([]);
    return tool === 'move' || tool === 'slip'
      ? new Marquee(view, event, hit.row)
      : new SelectTime(view, event, hit);
  }
  selectPressed(view, event, hit);
  if (tool === 'razor') return new SplitClips(view, event, hit);
  switch (hit.part) {
    case 'edgeOut':
      return canRemixToLength(hit) ? new RemixToLength(view, event, hit) : new TrimClip(view, event, hit);
    case 'edgeIn':
      return new TrimClip(view, event, hit);
    case 'stretchIn':
    case 'stretchOut':
      return new StretchClip(view, event, hit);
    case 'fadeIn':
    case 'fadeOut':
      return new AdjustFade(view, event, hit);
    case 'gain':
      return new AdjustClipGain(view, event, hit);
    case 'key':
    case 'line':
      return new MoveClipKeyframe(view, event, hit);
    case 'body':
      if (tool === 'slip') return new SlipClip(view, event, hit);
      if (tool === 'time') return new SelectTime(view, event, hit);
  }
  return new MoveClips(view, event, hit);
}

/** Whether dragging the end of a clip changes the length of its remix. The start must not be trimmed. */
function canRemixToLength({ rect: { clip } }: ClipHit): boolean {
  return isRemixed(clip) && clip.offset === 0 && !clip.locked;
}

function selectPressed({ doc, app }: MultitrackView, event: PointerEvent, hit: ClipHit): void {
  const { id } = hit.rect.clip;
  if (doc.selectedClips.has(id)) return;
  const adds = hasModifier(event) && isBodyHit(hit) && app.tool !== 'razor';
  doc.selectClips([id], adds ? 'add' : 'set');
}

/** Whether the pointer is on the clip itself, and on none of its handles. */
function isBodyHit({ part }: Hit): boolean {
  return part === 'body' || part === 'header';
}

const cursors: Partial<Record<Hit['part'], string>> = {
  edgeIn: 'ew-resize',
  edgeOut: 'ew-resize',
  stretchIn: 'nw-resize',
  stretchOut: 'ne-resize',
  fadeIn: 'pointer',
  fadeOut: 'pointer',
  key: 'pointer',
  autoKey: 'pointer',
  gain: 'ns-resize',
  line: 'copy',
  autoLine: 'copy',
  header: 'grab',
};

function cursorFor({ app: { tool } }: MultitrackView, hit: Hit, event: PointerEvent): string {
  if (hit.part === 'none') return '';
  if (!isClipHit(hit)) return cursors[hit.part] ?? (tool === 'time' ? 'text' : '');
  if (tool === 'razor') return 'crosshair';
  if (hit.part !== 'body') return cursors[hit.part] ?? '';
  if (tool === 'slip') return 'ew-resize';
  if (tool === 'move') return event.altKey ? 'copy' : 'grab';
  return 'text';
}
