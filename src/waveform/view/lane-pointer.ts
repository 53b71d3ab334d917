import { type SurfaceDrag, SurfacePointer } from '../../timeline/surface-pointer';
import { reportHover } from './hover';
import { openLaneMenu } from './lane-menu';
import { SelectionDrag } from './selection-drag';
import type { WaveformView } from './waveform-view';

/** Handles the pointer on the lanes: a drag selects, unless a layer handles the press. */
export function attachLanePointer(view: WaveformView): void {
  const pointer = new SurfacePointer(view, {
    press: (event) =>
      startLayerDrag(view, event) ?? new SelectionDrag(view, event, pointer.countClicks(event)),
    hover: (event) => reportHover(view, event),
    leave: () => view.app.emit('cursor-data', null),
    openMenu: (event) => openLaneMenu(view, event),
  });
}

function startLayerDrag(view: WaveformView, press: PointerEvent): SurfaceDrag | undefined {
  const layer = view.visibleLayers().find((candidate) => candidate.pointer?.(press, 'down') === true);
  return (
    layer && {
      get started() {
        return layer.started;
      },
      move: (event) => layer.pointer?.(event, 'move'),
      end: (event) => layer.pointer?.(event, 'up'),
      cancel: (event) => layer.pointer?.(event, 'cancel'),
    }
  );
}
