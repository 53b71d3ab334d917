import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { EffectDefinition } from '../effects/definition';
import type { EffectValues, ParamId } from '../effects/params';

/**
 * The interface between an effect's controls and the dialog that contains them: the effect dialog, a generator's dialog
 * or the editor of favorites. Editors of a certain effect know the type of its values.
 */
export interface EffectDialogContext<Values = EffectValues> {
  /** Complete and valid. Every change makes a new record. */
  readonly values: Values;
  /** Sets a value. The dialog validates it, and updates linked values. */
  set(id: ParamId<Values>, value: unknown): void;
  /** Replaces all values. */
  load(values: Values): void;
  /** Calls the listener with the new values after every change, for as long as the dialog is open. */
  subscribe(listener: (values: Values) => void): void;
  readonly def: EffectDefinition;
  readonly app: App;
  /** The audio file that the dialog works on. Null in the rack of a session. */
  readonly doc: AudioDocument | null;
  /** The edited range at the time when the dialog was opened. */
  readonly range: readonly [start: number, end: number] | null;
  /** The id of the edited rack slot, after that of its track or clip. */
  readonly slotId: string | null;
  /** Calls `action` when the dialog closes, for example to remove listeners and timers. */
  onClose(action: () => void): void;
  /**
   * Calls the listener with the effect's measurements during playback. Ends with the dialog, or when the returned
   * function is called.
   */
  onReadout(listener: ReadoutListener): () => void;
}

/** Takes a snapshot of a dialog's values. Returns a function that restores them. */
export function snapshotValues<Values>(context: EffectDialogContext<Values>): () => void {
  const { values } = context;
  return () => context.load(values);
}

export type ReadoutListener = (readout: ArrayLike<number>) => void;

/** Creates the editor of an effect, shown above the parameter form or in place of it. */
export interface EffectEditorFactory {
  (context: EffectDialogContext): HTMLElement | null;
  /** The parameters that the form leaves out: all, or those listed. */
  readonly hides?: true | readonly string[];
  /** Classes for the dialog. "fx-wide" makes it wide. */
  readonly dialogClass?: string;
}

export interface EditorOptions<Values = EffectValues> {
  readonly hides?: true | readonly ParamId<Values>[];
  readonly dialogClass?: string;
}

/** Defines the editor of one effect, or of several with common parameters. */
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
