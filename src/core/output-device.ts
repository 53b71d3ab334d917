import type { Prefs } from './prefs';

/** Routes an audio element to the chosen output device, if that is connected. */
export async function sendToOutputDevice(player: HTMLAudioElement, prefs: Prefs): Promise<void> {
  await player.setSinkId?.(prefs.get('outputDevice')).catch(() => undefined);
}

/**
 * Unlocks an audio element for playback after a delay. Call it within the tap that requests the sound: iPhones refuse
 * to play other elements later.
 */
export function unlockPlayer(player: HTMLAudioElement): void {
  player.load();
}
