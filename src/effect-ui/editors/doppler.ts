/*
 * Builds the Doppler dialog with the path settings on one side and the view from above on the
 * other. The value of `path` decides which controls show: 0 for the straight path, 1 for the
 * circular one. The view reads the same context, so it follows each setting without wiring here.
 */
import { buildElement } from '../../core/ui/element';
import { createPathIcon } from '../../core/ui/path-icon';
import { dopplerShifter } from '../../effects/catalogue/doppler-shifter';
import { defineEffectEditor } from '../editor';
import {
  buildParamRow,
  fxColumns,
  paramCheckbox,
  paramControls,
  paramRadios,
  showWhen,
} from '../form/bound-controls';
import './doppler.css';
import { createDopplerPathView } from './doppler-view';

const straightArrow = ['M4 12H20', 'M14 6L20 12L14 18'];
const circularArrow = ['M19.5 9A8 8 0 1 0 20 12', 'M20 4V9H15'];

/**
 * `velocity` is in both lists, so each path has its own control for the one shared value, and
 * switching the path keeps the speed.
 */
const straightControls = ['startDistance', 'velocity', 'comingFrom', 'passFront', 'passRight'] as const;
const circularControls = ['radius', 'velocity', 'startAngle', 'centerFront', 'centerRight'] as const;

/** The settings of the path, and a view from above. */
export const createDopplerEditor = defineEffectEditor(
  dopplerShifter,
  { hides: true, dialogClass: 'fx-wide' },
  (context) =>
    fxColumns(
      [
        paramRadios(context, 'path', {
          icons: { 0: createPathIcon(straightArrow), 1: createPathIcon(circularArrow) },
        }),
        showWhen(context, paramControls(context, straightControls), ({ path }) => path === 0),
        showWhen(context, paramControls(context, circularControls), ({ path }) => path === 1),
        buildParamRow(
          'Adjust volume by',
          paramCheckbox(context, 'distanceVolume', { label: 'Distance' }),
          paramCheckbox(context, 'directionVolume', { label: 'Direction' }),
        ),
        paramControls(context, ['quality']),
      ],
      buildElement('div', createDopplerPathView(context)),
    ),
);
