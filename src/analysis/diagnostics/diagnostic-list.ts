import type { Prefs } from '../../core/prefs';
import { isRecord } from '../../core/setting-validators';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';

/** A kind of problem that the Diagnostics panel detects, and the action for it. */
export interface Diagnostic {
  /** Also the id of the effect that does the same to a whole range. */
  readonly id: 'declicker' | 'declipper' | 'deleteSilence' | 'markAudio';
  readonly label: string;
  readonly action: string;
  /** The name of a single result. */
  readonly noun: string;
}

export const diagnosticsList: readonly Diagnostic[] = [
  { id: 'declicker', label: 'DeClicker', action: 'Repair', noun: 'click' },
  { id: 'declipper', label: 'DeClipper', action: 'Repair', noun: 'clipped run' },
  { id: 'deleteSilence', label: 'Delete Silence', action: 'Delete', noun: 'silence' },
  { id: 'markAudio', label: 'Mark Audio', action: 'Mark', noun: 'audio region' },
];

export function diagnosticEffect({ id }: Diagnostic): EffectDefinition {
  return getEffect(id)!;
}

export function chosenDiagnostic(prefs: Prefs): Diagnostic {
  const { effect } = prefs.get('diagnostics');
  return diagnosticsList.find(({ id }) => id === effect) ?? diagnosticsList[0];
}

/** The last values of a diagnostic, or those of its first preset. */
export function storedValues(prefs: Prefs, diagnostic: Diagnostic): EffectValues {
  const { values } = prefs.get('diagnostics');
  const stored = Object.hasOwn(values, diagnostic.id) ? values[diagnostic.id] : undefined;
  const effect = diagnosticEffect(diagnostic);
  return normalizeValues(effect, isRecord(stored) ? stored : effect.presets[0]?.values);
}

/** Stores the chosen diagnostic and its values. Those of the others stay. */
export function storeDiagnostic(prefs: Prefs, { id }: Diagnostic, values: EffectValues): void {
  const stored = prefs.get('diagnostics');
  prefs.set('diagnostics', { ...stored, effect: id, values: { ...stored.values, [id]: values } });
}
