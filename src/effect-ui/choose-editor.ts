import type { EffectDefinition } from '../effects/definition';
import { displayEditors, type EffectEditorFactory, effectEditors } from './editor';
import { registerEffectEditors } from './editors/registration';
import { findDynamicsParams } from './graphs/dynamics-params';
import { detectEqBands } from './graphs/eq-bands';
import { eqCurveEditor } from './graphs/eq-curve';
import { transferCurveEditor } from './graphs/transfer-curve';
import { transferViewEditor } from './graphs/transfer-view';

// The editors come with the first dialog, and so the window stands without them.
registerEffectEditors();

/** The editor in an effect's dialog: the one made for it, else the graph that suits its parameters. */
export function chooseEffectEditor(def: EffectDefinition): EffectEditorFactory | null {
  const { id, display, params, response } = def;
  if (display === 'none') return null;
  const own = (display && displayEditors.get(display)) ?? effectEditors.get(id);
  if (own) return own;
  const curve = params.find(({ type }) => type === 'transfer');
  if (curve) return transferCurveEditor({ id: curve.id });
  if (/eq|filter/i.test(id) && (response || detectEqBands(def))) return eqCurveEditor();
  if (/dynamics|compressor|limiter|maximizer|leveler/i.test(id) && findDynamicsParams(def)) {
    return transferViewEditor();
  }
  return null;
}
