import { displayEditors, type EffectEditorFactory, effectEditors } from '../editor';
import { createSpectrumView } from '../graphs/playhead-spectrum';

/** What each effect has in its dialog above its sliders, or in their place. */
const editors: Readonly<Record<string, EffectEditorFactory>> = {
  adaptiveNoiseReduction: (context) => createSpectrumView(context),
};

/** The same for effects that ask for an editor by name. */
const displays: readonly (readonly [Parameters<typeof displayEditors.set>[0], EffectEditorFactory])[] = [];

/** Gives effects their editors. */
export function registerEffectEditors(): void {
  for (const [id, editor] of Object.entries(editors)) effectEditors.set(id, editor);
  for (const [display, editor] of displays) displayEditors.set(display, editor);
}
