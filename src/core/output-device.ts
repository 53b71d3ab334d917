import type { Prefs } from './prefs';

/** Has a player of the browser's own heard through the device that was chosen for playback, if it is there. */
export async function sendToOutputDevice(player: HTMLAudioElement, prefs: Prefs): Promise<void> {
  await player.setSinkId?.(prefs.get('outputDevice')).catch(() => undefined);
}
