import type { AudioDocument } from '../../audio/audio-document';
import { highestPeak } from '../../audio/peaks';
import { gainToDb } from '../../core/decibels';
import { buildElement } from '../../core/ui/element';
import { currentTrackId } from '../rack/rack-store';
import type { EditedEffect } from './edited-effect';
import './in-out-meters.css';

/** The lowest visible level, in dB. */
const minLevelDb = -60;
/** The number of frames before the playhead from which the input level is measured. */
const inputFrames = 2048;
/** The factor by which held output levels decay per animation frame. */
const decayPerFrame = 0.8;

/** Level meters for the input and the output of an effect. `run` starts them during playback. */
export function createInOutMeters({ app, onClose }: EditedEffect, doc: AudioDocument) {
  const { engine } = app;
  let running = false;
  /** The peaks since the last animation frame. */
  let output: [number, number] = [0, 0];
  onClose(
    engine.on('meters', ({ master, tracks }) => {
      const levels = tracks.get(currentTrackId(doc, 'file')) ?? master;
      output = [Math.max(output[0], levels[0]), Math.max(output[1], levels[1])];
    }),
  );

  const rows = ['In', 'Out'].map((label) => {
    const bars = [buildElement('span.bar'), buildElement('span.bar')];
    return { bars, cells: [buildElement('span', label), buildElement('span.bars', bars)] };
  });
  /** Shows linear peaks, for one or two channels in each row. */
  const show = (...levels: [input: readonly number[], output: readonly number[]]) => {
    for (const [row, { bars }] of rows.entries()) {
      for (const [channel, bar] of bars.entries()) {
        const level = levels[row][channel] ?? levels[row][0] ?? 0;
        bar.style.setProperty('--level', String(levelToFraction(level)));
        bar.classList.toggle('clipping', level >= 0.999);
      }
    }
  };
  const measure = () => {
    if (!running) return;
    const end = Math.max(1, Math.round(engine.position));
    const start = Math.max(0, end - inputFrames);
    // The peak of a range without samples is NaN.
    const input = doc.state.channels.slice(0, 2).map((channel) => highestPeak([channel], start, end) || 0);
    show(input, output);
    output = [output[0] * decayPerFrame, output[1] * decayPerFrame];
    requestAnimationFrame(measure);
  };
  return {
    el: buildElement(
      'div.in-out-meters',
      { 'aria-hidden': 'true' },
      rows.flatMap(({ cells }) => cells),
    ),
    run(on: boolean): void {
      if (on === running) return;
      running = on;
      output = [0, 0];
      if (on) measure();
      else show([0], [0]);
    },
  };
}

function levelToFraction(level: number): number {
  return level <= 0.001 ? 0 : Math.min(1, Math.max(0, 1 - gainToDb(level) / minLevelDb));
}
