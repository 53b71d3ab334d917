/*
 * Builds the pitch correction dialog: the parameters beside a vertical meter, with a line of text
 * below them. Readouts from the context drive the meter and the text together, and a timer sets
 * both back to zero when the readouts stop.
 */
import { clamp } from '../../core/numbers';
import { buildElement } from '../../core/ui/element';
import { noteName } from '../../core/ui/plot/frequency-scale';
import { automaticPitchCorrection } from '../../effects/catalogue/automatic-pitch-correction';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { fxBeside, paramControls } from '../form/bound-controls';
import './pitch-correction.css';

/** The time after the last readout until the meter is reset. */
const holdMs = 800;

/** The scale and key, and a meter of the current correction. */
export const createPitchCorrectionEditor = defineEffectEditor(
  automaticPitchCorrection,
  { hides: true },
  (context) => {
    const controls = paramControls(context, [
      'scale',
      'key',
      'attack',
      'sensitivity',
      'reference',
      'fftSize',
      'calibration',
    ]);
    const { text, meter } = createCorrectionMeter(context);
    return buildElement('div.pitch-correction', fxBeside(controls, meter), text);
  },
);

function createCorrectionMeter(context: EffectDialogContext) {
  const fill = buildElement('div.fill');
  const track = buildElement(
    'div.track',
    { role: 'meter', 'aria-label': 'Pitch correction', 'aria-valuemin': '-100', 'aria-valuemax': '100' },
    fill,
  );
  const text = buildElement('p.graph-status', { translate: 'no' });
  const show = (cents: number, detectedNote = '') => {
    // Only the bar and its reported value are limited to 100 cents. The text gives the full
    // correction.
    const shown = clamp(cents, -100, 100);
    // Zero is in the middle of the track. At 60 cents the fill is 30 % high and starts at 20 %, so
    // it rises from the middle; at -60 it starts at 50 % and hangs down.
    fill.style.height = `${Math.abs(shown) / 2}%`;
    fill.style.top = `${50 - Math.max(0, shown) / 2}%`;
    fill.classList.toggle('far', Math.abs(shown) > 50);
    track.ariaValueNow = String(Math.round(shown));
    text.textContent = `Correction: ${cents.toFixed(1)} cents${detectedNote}`;
  };
  show(0);

  let resetTimer: ReturnType<typeof setTimeout>;
  context.onReadout((readout) => {
    // A readout that is too short is skipped before the timer is touched, so it does not delay the
    // reset.
    if (readout.length < 3) return;
    const [cents, hertz, note] = Array.from(readout);
    show(cents, hertz > 0 ? `, ${noteName(note)} (${hertz.toFixed(1)} Hz in)` : ', unvoiced');
    // Each readout restarts the wait, so the reset needs 800 ms without a new one.
    clearTimeout(resetTimer);
    resetTimer = setTimeout(() => show(0), holdMs);
  });
  // Keeps a pending reset from running after the dialog has closed.
  context.onClose(() => clearTimeout(resetTimer));

  const scale = ['+100', '0', '-100'].map((label) => buildElement('span', label));
  return {
    text,
    meter: buildElement(
      'div.correction-meter',
      buildElement('div.scale', { 'aria-hidden': 'true' }, scale),
      track,
    ),
  };
}
