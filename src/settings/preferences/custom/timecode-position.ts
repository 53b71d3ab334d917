import type { App } from '../../../core/app';
import type { CustomControl } from '../rows';
import { buildChoiceGrid } from './choice-grid';

const rows = ['Top', 'Middle', 'Bottom'];
const columns = ['left', 'center', 'right'];

/** The positions of the timecode over the video. "tl" is the top left corner. */
const timecodePositions = rows.flatMap((row) =>
  columns.map((column) => ({ value: row[0].toLowerCase() + column[0], label: `${row} ${column}` })),
);

export function renderTimecodePosition({ prefs }: App): CustomControl {
  return buildChoiceGrid({
    label: 'Timecode position',
    className: 'timecode-positions',
    choices: timecodePositions,
    columns: columns.length,
    read: () => prefs.get('videoTcPosition'),
    write: (position) => prefs.set('videoTcPosition', position),
  });
}
