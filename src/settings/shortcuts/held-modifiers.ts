import type { Modifier } from './keyboard-layout';
import { modifierOf } from './modifiers';

interface WatchOptions {
  /** Whether key presses are ignored at the moment. */
  isPaused(): boolean;
  onChange(): void;
  signal: AbortSignal;
}

/** The currently held modifiers, updated until the signal aborts. Those pressed while typing are ignored. */
export function watchModifiers({ isPaused, onChange, signal }: WatchOptions): ReadonlySet<Modifier> {
  const held = new Set<Modifier>();
  const handleKey = (event: KeyboardEvent) => {
    const modifier = modifierOf(event);
    const isTyping = (event.target as Element).matches?.('input, select, textarea');
    if (isPaused() || !modifier || (event.type === 'keydown' && (isTyping || held.has(modifier)))) return;
    if (event.type === 'keydown') held.add(modifier);
    else if (!held.delete(modifier)) return;
    onChange();
  };
  const options = { capture: true, signal };
  addEventListener('keydown', handleKey, options);
  addEventListener('keyup', handleKey, options);
  addEventListener(
    'blur',
    (event) => {
      if (event.target !== window || held.size === 0) return;
      held.clear();
      onChange();
    },
    options,
  );
  return held;
}
