import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { EffectDefinition } from '../effects/definition';
import type { EffectValues, ParamId } from '../effects/params';

/**
 * What an effect's editor and its controls know of the dialog that they stand in. Whoever edits an effect makes one:
 * the effect dialog, a generator's dialog, the editor of favorites. Editors of a certain effect know its values.
 */
export interface EffectDialogContext<Values = EffectValues> {
  /** Complete and valid. Every change makes a new record. */
  readonly values: Values;
  /** Changes a value. The dialog makes it valid and moves what is linked to it. */
  set(id: ParamId<Values>, value: unknown): void;
  /** Takes over a whole set of values. */
  load(values: Values): void;
  /** Calls the listener with the new values after every change, for as long as the dialog is open. */
  subscribe(listener: (values: Values) => void): void;
  readonly def: EffectDefinition;
  readonly app: App;
  /** The audio file that the dialog works on. None in a session's rack. */
  readonly doc: AudioDocument | null;
  /** The frames to be edited, as they were when the dialog opened. */
  readonly range: readonly [start: number, end: number] | null;
  /** Of the slot in a rack that is edited, behind that of the track or the clip that has it. */
  readonly slotId: string | null;
  /** Runs the action once when the dialog closes. Editors stop their timers and listeners here. */
  onClose(action: () => void): void;
  /**
   * Calls the listener with what the effect measures while it plays. It ends with the dialog, or earlier by the
   * returned function.
   */
  onReadout(listener: ReadoutListener): () => void;
}

/** Takes a snapshot of a dialog's values. Returns a function that restores them. */
export function snapshotValues<Values>(context: EffectDialogContext<Values>): () => void {
  const { values } = context;
  return () => context.load(values);
}

export type ReadoutListener = (readout: ArrayLike<number>) => void;

/** What an effect has in its dialog above the parameter form, or in place of it. */
export interface EffectEditorFactory {
  (context: EffectDialogContext): HTMLElement | null;
  /** The parameters that the form leaves to the editor: all of them, or those listed. */
  readonly hides?: true | readonly string[];
  /** Classes for the dialog. "fx-wide" makes it wide. */
  readonly dialogClass?: string;
}

export interface EditorOptions<Values = EffectValues> {
  readonly hides?: true | readonly ParamId<Values>[];
  readonly dialogClass?: string;
}

/** Makes an editor for an effect, or for several that are alike. It knows the parameters, and what it needs of its dialog. */
export function defineEffectEditor<Values>(
  _effect: Pick<EffectDefinition<Values>, 'defaults'>,
  options: EditorOptions<Values>,
  build: (context: EffectDialogContext<Values>) => HTMLElement | null,
): EffectEditorFactory {
  return Object.assign(
    (context: EffectDialogContext) => build(context as EffectDialogContext<Values>),
    options,
  );
}
