/*
 * Draws the stereo image of the output and shows its smoothed correlation as a number. Blocks of
 * samples arrive from the tap, are kept in `latest` and are drawn in the next frame. The controls
 * write to the preferences, and the `prefs` event brings the change back into `settings`, so
 * changes from elsewhere take the same path. The tap runs between `show` and `hide`.
 */
import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import '../analysis-panel.css';
import { createTapClient } from '../tap';
import { correlateNewest, formatSignedCorrelation } from './correlation';
import './phase.css';
import { type PhaseMode, PhaseScope, type StereoSamples } from './phase-scope';

/**
 * The keys are the values stored in `phaseMode`, and their order is the order in the list. The
 * `Record` type makes a mode without a label a type error.
 */
const modes: Readonly<Record<PhaseMode, string>> = {
  gonio: 'Goniometer',
  lines: 'Goniometer (Lines)',
  density: 'Density',
  xy: 'Lissajous (X/Y)',
};
const sampleCounts = [256, 512, 1024, 2048, 4096];

/** Shows a goniometer of the output and its phase correlation. */
export function createPhaseAnalysisPanel(app: App): PanelInstance {
  const { engine, prefs } = app;
  const scope = new PhaseScope();
  let latest: StereoSamples | null = null;
  let hasSignal = false;
  let correlation = 0;

  const mode = createSelect({
    label: 'Display',
    options: Object.entries(modes).map(([value, label]) => ({ value, label })),
    onChange: (value) => prefs.set('phaseMode', value),
  });
  const count = createSelect({
    label: 'Samples per frame',
    options: sampleCounts.map((value) => ({ value, label: `${value} samples` })),
    onChange: (value) => prefs.set('phaseSamples', Number(value)),
  });
  const normalize = buildCheckBox('Normalize', false);
  normalize.el.title = 'Scale quiet audio up to fill the scope';
  normalize.box.addEventListener('change', () => prefs.set('phaseNormalize', normalize.box.checked));
  const value = buildElement('output.correlation', {
    title: 'Phase correlation (+1 mono, 0 unrelated, -1 out of phase)',
    'aria-live': 'off',
    translate: 'no',
  });
  const scopeBox = buildElement('div.phase-scope', scope.el);
  const el = buildElement(
    'div.analysis-panel.phase-analysis-panel',
    buildElement('div.toolbar', mode, count, normalize.el, buildElement('div.spacer'), value),
    scopeBox,
  );

  /** Values that the panel doesn't offer are replaced by defaults. */
  function readSettings() {
    // A stored count of 300 isn't in the list and becomes 2048. `Object.hasOwn` rejects inherited
    // names such as "toString", which `in` would accept.
    const storedMode = prefs.get('phaseMode');
    const storedCount = prefs.get('phaseSamples');
    return {
      mode: Object.hasOwn(modes, storedMode) ? (storedMode as PhaseMode) : 'gonio',
      count: sampleCounts.includes(storedCount) ? storedCount : 2048,
      normalize: prefs.get('phaseNormalize'),
    };
  }
  let settings = readSettings();

  // Setting the controls from code fires no `change` event on the check box, so this doesn't write
  // back to the preferences.
  function showSettings(): void {
    settings = readSettings();
    mode.value = settings.mode;
    count.value = String(settings.count);
    normalize.box.checked = settings.normalize;
  }

  const { redraw, show, hide } = redrawWhileShown(() => {
    // `hasSignal` stays true after the first block, so the hint appears just until audio has been
    // played once.
    scope.draw(latest, settings, hasSignal || engine.playing ? '' : 'Play audio to see the stereo image');
    value.textContent = hasSignal ? formatSignedCorrelation(correlation) : '';
    // During playback the next block asks for the next frame. After playback this draws once more
    // without samples and then ends here, because `latest` is null.
    if (engine.playing || !latest) return;
    latest = null;
    correlation /= 2;
    redraw();
  });
  const clearScope = () => {
    scope.clear();
    redraw();
  };
  const tap = createTapClient(app, (samples) => {
    latest = samples;
    hasSignal = true;
    // Smooths the reading: with a steady correlation of 1 it goes from 0 to 0.3, 0.51 and 0.66.
    correlation = 0.7 * correlation + 0.3 * correlateNewest(samples);
    redraw();
  });

  // The observer also reports once when it starts, which gives the scope its first size.
  new ResizeObserver(() => {
    scope.resize(scopeBox.clientWidth, scopeBox.clientHeight);
    redraw();
  }).observe(scopeBox);
  addEventListener('themechange', clearScope);
  app.on('transport', redraw);
  app.on('prefs', (key) => {
    if (!['phaseMode', 'phaseSamples', 'phaseNormalize'].includes(key)) return;
    showSettings();
    // A new mode draws a different kind of picture, so the old one is cleared first. A new count
    // or normalization applies from the next frame.
    if (key === 'phaseMode') clearScope();
    else redraw();
  });
  showSettings();

  return {
    el,
    // The scope is cleared so that the picture from before the panel was hidden doesn't remain.
    show() {
      tap.start();
      scope.clear();
      show();
    },
    hide() {
      tap.stop();
      hide();
    },
  };
}
