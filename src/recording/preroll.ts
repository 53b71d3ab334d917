import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { buildElement, setText } from '../core/ui/element';
import './preroll.css';

/** The distance to the punch point at which a stop of playback counts as having reached it. */
const toleranceSeconds = 0.05;

/**
 * Plays the pre-roll, the audio before the punch point. Returns false if it was cancelled: by the signal, by a stop of
 * playback, or because nothing could be played.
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
      // At the punch point, playback emits `stopped` before `ended`. The timeout lets `ended` decide first.
      if (state === 'stopped') setTimeout(() => end(secondsLeft() <= toleranceSeconds));
    }),
  ];
  signal.addEventListener('abort', () => end(false));
  app.setStatus('Pre-roll...');
  const from = Math.max(0, Math.round(punchFrame - seconds * sampleRate));
  await app.play({ from, to: punchFrame });
  if (!engine.playing) end!(false);
  else if (app.prefs.get('prerollCountdown')) cleanUp.push(showCountdown(secondsLeft));

  const isComplete = await ended;
  for (const undo of cleanUp) undo();
  if (!isComplete) {
    if (engine.playing) app.stop();
    // The next attempt records at the same frame, instead of at the start of this pre-roll.
    transport.pendingReturn = null;
    document.setCursor(cursor);
  }
  app.setStatus(isComplete ? '' : 'Pre-roll cancelled');
  return isComplete;
}

/** Shows a countdown on top of the window until no time is left. Returns a function that removes it earlier. */
export function showCountdown(secondsLeft: () => number): () => void {
  const el = buildElement('div.preroll-countdown', { role: 'status', translate: 'no' });
  let frame = 0;
  const end = () => {
    cancelAnimationFrame(frame);
    el.remove();
  };
  const count = () => {
    const seconds = Math.ceil(secondsLeft());
    if (seconds <= 0) return end();
    const text = `Recording in ${seconds}`;
    setText(el, text);
    frame = requestAnimationFrame(count);
  };
  document.body.append(el);
  count();
  return end;
}
