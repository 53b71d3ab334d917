import { audioCommand, hasSelection } from '../../audio/audio-command';
import { type Direction, findZeroCrossing } from '../../audio/zero-crossings';
import type { Command } from '../../core/command';
import type { SnapSettings } from '../../core/pref-defaults';
import { switchCommand } from '../../core/setting-switch';

export const selectionCommands: Command[] = [
  audioCommand({
    id: 'edit.selectAll',
    label: 'Select All',
    run: (document) =>
      document.setSelection(0, document.length, { channels: document.state.channels.map(() => true) }),
  }),
  audioCommand({
    id: 'edit.deselect',
    label: 'Deselect All',
    run: (document) => document.setSelection(document.cursor, document.cursor),
  }),
  audioCommand({
    id: 'edit.selectView',
    label: 'Select Current View Time',
    run: (document) => document.setSelection(document.view.start, document.view.end),
  }),
  audioCommand({
    id: 'edit.selectInverse',
    label: 'Select Inverse',
    enabled: hasSelection,
    run(document) {
      const { start, end } = document.selection;
      if (start > document.length - end) document.setSelection(0, start);
      else document.setSelection(end, document.length);
    },
  }),
  zeroCrossingCommand('zero.inward', 'Adjust Selection Inward', 1, -1),
  zeroCrossingCommand('zero.outward', 'Adjust Selection Outward', -1, 1),
  zeroCrossingCommand('zero.leftToLeft', 'Adjust Left Side to Left', -1, null),
  zeroCrossingCommand('zero.leftToRight', 'Adjust Left Side to Right', 1, null),
  zeroCrossingCommand('zero.rightToLeft', 'Adjust Right Side to Left', null, -1),
  zeroCrossingCommand('zero.rightToRight', 'Adjust Right Side to Right', null, 1),
  switchCommand('edit.snapping', 'Enable Snapping', 'snapping'),
  snapCommand('markers', 'Snap to Markers'),
  snapCommand('ruler', 'Snap to Ruler (Coarse)'),
  snapCommand('rulerFine', 'Snap to Ruler (Fine)'),
  snapCommand('clips', 'Snap to Clips'),
  snapCommand('loops', 'Snap to Loops'),
  snapCommand('zero', 'Snap to Zero Crossings'),
  snapCommand('frames', 'Snap to Frames'),
];

/** Moves the edges of the selection to the next zero crossing in the given directions. Null: the edge stays. */
function zeroCrossingCommand(
  id: string,
  label: string,
  left: Direction | null,
  right: Direction | null,
): Command {
  return audioCommand({
    id,
    label,
    autoRepeats: true,
    enabled: hasSelection,
    run(document) {
      const { state, selection, channelMask } = document;
      const moveEdge = (edge: number, direction: Direction | null) =>
        direction ? findZeroCrossing(state, edge, direction, channelMask) : edge;
      const start = moveEdge(selection.start, left);
      const end = moveEdge(selection.end, right);
      if (end > start) document.setSelection(start, end);
    },
  });
}

function snapCommand(key: keyof SnapSettings, label: string): Command {
  return {
    id: `snap.${key}`,
    label,
    checked: (app) => app.prefs.get('snap')[key],
    run(app) {
      const snap = app.prefs.get('snap');
      app.prefs.set('snap', { ...snap, [key]: !snap[key] });
    },
  };
}
