import { dbToGain } from '../../core/decibels';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { canvasLabelFont } from '../../core/ui/crisp-canvas';
import type { Lane } from './lanes';

/** A labelled level. `mirrored` is its second position below the lane's centre, if there is room. */
interface LevelMark {
  readonly db: number;
  readonly y: number;
  readonly mirrored?: number;
}

const markedLevels = [0, -1, -3, -6, -9, -12, -18, -24, -30, -36, -42, -48, -54, -60, -72, -84, -96];
const markSpacing = 13;
const tickSpacing = 4;
/** The distance of the label "dB" from the top of a lane. */
const unitOffset = 6;

/** The levels whose labels fit into a lane, loudest first. `amp` is the vertical zoom. */
export function levelMarks(lane: Lane, amp: number): LevelMark[] {
  const center = (lane.top + lane.bottom) / 2;
  const marks: LevelMark[] = [];
  let last = Number.NEGATIVE_INFINITY;
  for (const db of markedLevels) {
    const y = levelY(db, lane, amp);
    if (y === null || y < last + markSpacing || center - y <= 12 || y - lane.top <= 15) continue;
    const mirrored = 2 * center - y;
    marks.push(mirrored < lane.bottom - 6 ? { db, y, mirrored } : { db, y });
    last = y;
  }
  return marks;
}

/**
 * The positions of unlabelled ticks, above and below the centre: one for each decibel, as far as they are at least
 * `tickSpacing` apart.
 */
export function levelTicks(lane: Lane, amp: number): number[] {
  const center = (lane.top + lane.bottom) / 2;
  const ticks: number[] = [];
  let last = Number.NEGATIVE_INFINITY;
  for (let db = 0; db >= -96; db--) {
    const y = levelY(db, lane, amp);
    if (y === null) continue;
    if (center - y <= 10) break;
    if (y < last + tickSpacing) continue;
    ticks.push(y, 2 * center - y);
    last = y;
  }
  return ticks;
}

export function drawAmplitudeRuler(canvas: CrispCanvas, lanes: readonly Lane[], amp: number): void {
  const { context } = canvas;
  canvas.clear();
  context.font = canvasLabelFont;
  context.textBaseline = 'middle';
  for (const lane of lanes) {
    const tickColor = readCssVar('--text-faint');
    for (const y of levelTicks(lane, amp)) canvas.horizontalLine(tickColor, y, 0, 2);
    context.fillStyle = readCssVar('--text-dim');
    const center = (lane.top + lane.bottom) / 2;
    context.fillText('-∞', 6, center);
    if (center - lane.top >= unitOffset + markSpacing) context.fillText('dB', 6, lane.top + unitOffset);
    for (const { db, y, mirrored } of levelMarks(lane, amp)) {
      for (const labelY of mirrored === undefined ? [y] : [y, mirrored]) {
        canvas.horizontalLine(tickColor, labelY, 0, 4);
        context.fillStyle = readCssVar('--text-dim');
        context.fillText(String(db), 6, labelY);
      }
    }
  }
}

/** The vertical position of a level in the upper half of a lane. Null: outside the lane. */
function levelY(db: number, { top, bottom }: Lane, amp: number): number | null {
  const amplitude = dbToGain(db) * amp;
  return amplitude > 1.0001 ? null : (top + bottom) / 2 - (amplitude * (bottom - top)) / 2;
}
