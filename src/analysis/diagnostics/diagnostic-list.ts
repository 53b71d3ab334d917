import type { Prefs } from '../../core/prefs';
import { isRecord } from '../../core/setting-validators';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';

/** What the Diagnostics panel looks for, and what it does about it. */
export interface Diagnostic {
  /** Also that of the effect which does the same to a whole range. */
  readonly id: 'declicker' | 'declipper' | 'deleteSilence' | 'markAudio';
  readonly label: string;
  readonly action: string;
  /** What one result is called. */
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

/** The values that a diagnostic was last set to, or those of its first preset. */
export function storedValues(prefs: Prefs, diagnostic: Diagnostic): EffectValues {
  const { values } = prefs.get('diagnostics');
  const stored = Object.hasOwn(values, diagnostic.id) ? values[diagnostic.id] : undefined;
  const effect = diagnosticEffect(diagnostic);
  return normalizeValues(effect, isRecord(stored) ? stored : effect.presets[0]?.values);
}

/** Makes a diagnostic the chosen one, set like this. The others keep their values. */
export function storeDiagnostic(prefs: Prefs, { id }: Diagnostic, values: EffectValues): void {
  const stored = prefs.get('diagnostics');
  prefs.set('diagnostics', { ...stored, effect: id, values: { ...stored.values, [id]: values } });
}
