import { isTextField } from './text-keys';

/** How long no key is pressed until a text counts as typed, in milliseconds. Lower: slow typists lose keys. */
const pauseMs = 2000;

/** Resolves when nobody is typing in a text field. A dialog that opens before would take the keys. */
export async function typingPause(): Promise<void> {
  if (!isTextField(document.activeElement)) return;
  await new Promise<void>((resolve) => {
    const waiting = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const restart = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        waiting.abort();
        resolve();
      }, pauseMs);
    };
    addEventListener('keydown', restart, { capture: true, signal: waiting.signal });
    restart();
  });
}
