/**
 * Keeps the device awake while nobody touches it: phones sleep after half a minute, laptops after some more, and hear
 * nothing then. Returns what lets it sleep again.
 */
export function keepAwake(): () => void {
  let lock: Promise<WakeLockSentinel | null> | undefined;
  // Browsers take it back when the page is out of sight, and refuse it to a weak battery.
  const ask = () => {
    if (!document.hidden) lock = navigator.wakeLock?.request('screen').catch(() => null);
  };
  ask();
  document.addEventListener('visibilitychange', ask);
  return () => {
    document.removeEventListener('visibilitychange', ask);
    void lock?.then((held) => held?.release());
  };
}
