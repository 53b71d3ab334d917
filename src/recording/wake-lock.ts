/**
 * Holds a screen wake lock, since devices that nobody touches fall asleep and stop recording: phones after half a
 * minute. Returns a function that releases it.
 */
export function holdWakeLock(): () => void {
  let lock: Promise<WakeLockSentinel | null> | undefined;
  // Browsers release the lock when the page is hidden, and refuse it when the battery is low.
  const request = () => {
    if (!document.hidden) lock = navigator.wakeLock?.request('screen').catch(() => null);
  };
  request();
  document.addEventListener('visibilitychange', request);
  return () => {
    document.removeEventListener('visibilitychange', request);
    void lock?.then((held) => held?.release());
  };
}
