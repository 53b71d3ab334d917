import type { Prefs } from './prefs';

/** Has a player of the browser's own heard through the device that was chosen for playback, if it is there. */
export async function sendToOutputDevice(player: HTMLAudioElement, prefs: Prefs): Promise<void> {
  await player.setSinkId?.(prefs.get('outputDevice')).catch(() => undefined);
}

/**
 * Call it within the tap that asks for a sound which is yet to be read or made: iPhones let no other player begin later
 * on.
 */
export function unlockPlayer(player: HTMLAudioElement): void {
  player.load();
}
