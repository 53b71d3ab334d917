import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { isSession } from '../core/session';
import { isRecord } from '../core/setting-validators';
import { confirmDialog } from '../core/ui/dialog';
import { getLoadedImpulse, impulsesVersion } from '../effects/impulses/loaded-impulses';
import { impulseFileOf } from '../effects/impulses/reverb-impulse';
import { restoreImpulses, saveImpulses } from '../effects/impulses/saved-impulses';
import type { EffectValues } from '../effects/params';
import type { RackSlots } from '../effects/rack/rack';
import { getRack } from './rack/rack-store';

declare module '../core/services' {
  interface AppEvents {
    /** Missing impulse responses of reverbs have been loaded from this device. */
    impulses: [];
  }
}

/** Persistent settings that may refer to impulse responses. */
const settingsWithImpulses = ['fxLast', 'fxPresets', 'favorites', 'rackPresets'] as const;

/**
 * Loads the impulse responses that open documents use, and reports missing ones. Saves those that stored documents and
 * settings refer to. The impulse chooser saves the one in use when its dialog closes.
 */
export function manageImpulses(app: App): void {
  const requested = new WeakMap<AppDocument, Set<string>>();

  async function loadImpulsesOf(document: AppDocument): Promise<void> {
    const known = requested.get(document) ?? new Set();
    requested.set(document, known);
    const wanted = impulsesOf(document).filter((name) => !known.has(name) && !getLoadedImpulse(name));
    if (wanted.length === 0) return;
    for (const name of wanted) known.add(name);
    const loading = loadImpulses(app, wanted);
    if (isSession(document)) document.addPendingWork(loading);
    const missing = await loading;
    if (missing.length === 0) return;
    const message = `${missingText(missing)} Reverbs play Large Hall until you load them again.`;
    app.notify(message, { error: true });
  }

  app.on('documents', () => app.documents.forEach((document) => void loadImpulsesOf(document)));
  app.on('rack', (document) => void loadImpulsesOf(document));
  app.on('doc-change', (document, { kind }) => {
    if (kind === 'saved') void saveImpulses(impulsesOf(document));
    if (isSession(document) && (kind === 'edit' || kind === 'history')) void loadImpulsesOf(document);
  });
  app.on('prefs', (key) => {
    const name = settingsWithImpulses.find((each) => each === key);
    if (name) void saveImpulses(impulsesIn(app.prefs.get(name)));
  });
}

/** Loads impulse responses from this device, and updates what plays them. Returns the names of the missing ones. */
export async function loadImpulses(app: App, names: Iterable<string>): Promise<string[]> {
  const version = impulsesVersion();
  const missing = await restoreImpulses(names);
  if (impulsesVersion() !== version) {
    app.emit('impulses');
    app.syncGraph();
  }
  return missing;
}

/**
 * Asks before an effect is applied with a substitute for a missing impulse response. Returns false if the user cancels.
 */
export async function confirmMissingImpulses(app: App, effects: readonly EffectValues[]): Promise<boolean> {
  const missing = await loadImpulses(app, impulsesIn(effects));
  if (missing.length === 0) return true;
  return confirmDialog({
    title: 'Missing Impulse Response',
    message: `${missingText(missing)} Large Hall would be heard instead.`,
    confirm: 'Apply With Large Hall',
  });
}

function missingText(names: readonly string[]): string {
  return `Impulse responses not on this device: ${names.map((name) => `"${name}"`).join(', ')}.`;
}

/** The impulse responses in a session's racks, or in the rack of an audio file. */
function impulsesOf(document: AppDocument): string[] {
  const slotsOf = ({ fx }: { readonly fx: RackSlots }) => fx;
  let slots: RackSlots = [];
  if (document instanceof AudioDocument) slots = getRack(document).slots;
  if (isSession(document)) {
    const { tracks, master, clips } = document.state;
    slots = [...tracks, master, ...clips].flatMap(slotsOf);
  }
  return slots.flatMap((slot) => (slot && impulseFileOf(slot.values)) ?? []);
}

/** The impulse responses in any structure that contains effect values. */
function impulsesIn(stored: unknown): string[] {
  if (Array.isArray(stored)) return stored.flatMap(impulsesIn);
  if (!isRecord(stored)) return [];
  const file = impulseFileOf(stored);
  return file ? [file] : Object.values(stored).flatMap(impulsesIn);
}
