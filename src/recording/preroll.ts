import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { buildElement } from '../core/ui/element';
import './preroll.css';

/** A stop this close to the punch point counts as having reached it. */
const toleranceSeconds = 0.05;

/**
 * Plays what comes before the punch point, so that whoever records can come in on time. False when it was
 * cancelled: by the signal, by a stop on the way, or because nothing could be played.
 */
export async function runPreroll(
  app: App,
  document: AudioDocument,
  punchFrame: number,
  seconds: number,
  signal: AbortSignal,
): Promise<boolean> {
  const { engine, transport } = app;
  const { cursor, sampleRate } = document;
  const secondsLeft = () => (punchFrame - engine.position) / sampleRate;
  let end: (begins: boolean) => void;
  const ended = new Promise<boolean>((resolve) => {
    end = resolve;
  });
  const cleanUp = [
    engine.on('ended', () => end(true)),
    app.on('transport', (state) => {
      // Playback that has reached the punch point says `stopped` first. Then `ended` decides.
      if (state === 'stopped') setTimeout(() => end(secondsLeft() <= toleranceSeconds));
    }),
  ];
  signal.addEventListener('abort', () => end(false));
  app.setStatus('Pre-roll...');
  const from = Math.max(0, Math.round(punchFrame - seconds * sampleRate));
  await app.play({ from, to: punchFrame });
  if (!engine.playing) end!(false);
  else if (app.prefs.get('prerollCountdown')) cleanUp.push(showCountdown(secondsLeft));

  const begins = await ended;
  for (const undo of cleanUp) undo();
  if (!begins) {
    if (engine.playing) app.stop();
    // The next attempt is to come in at the same point, not where this one began to play.
    transport.pendingReturn = null;
    document.setCursor(cursor);
  }
  app.setStatus(begins ? '' : 'Pre-roll cancelled');
  return begins;
}

/** Counts down on top of the window, until no time is left. Returns what takes it away before that. */
export function showCountdown(secondsLeft: () => number): () => void {
  const el = buildElement('div.preroll-countdown', { role: 'status' });
  let frame = 0;
  const end = () => {
    cancelAnimationFrame(frame);
    el.remove();
  };
  const count = () => {
    const seconds = Math.ceil(secondsLeft());
    if (seconds <= 0) return end();
    const text = `Recording in ${seconds}`;
    if (el.textContent !== text) el.textContent = text;
    frame = requestAnimationFrame(count);
  };
  document.body.append(el);
  count();
  return end;
}
