/*
 * Lets delay times be edited in milliseconds, beats or samples, while the effect's values stay in
 * milliseconds. Values are converted on their way into the form and back when the user edits them.
 * The chosen unit is shared by the forms of one dialog and kept in the preferences for later ones.
 */
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import type { EffectValues, ParamId } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import { buildParamRow, paramOf } from '../form/bound-controls';
import { buildParamForm, type ParamForm } from '../form/param-form';
import './delay-editors.css';
import { delayTimeUnitOptions, formatTempo, msToUnit, paramInUnit, tempoContext, unitToMs } from './tempo';

export interface DelayTimeUnits<Values> {
  /** The form row with the choice of the unit. */
  readonly select: HTMLElement;
  /** Creates a form for delay times in the current unit. */
  rows(ids: readonly ParamId<Values>[]): HTMLElement;
}

/** Creates controls for delay times in milliseconds, beats or samples. All effects share the choice. */
export function createDelayTimeUnits<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
): DelayTimeUnits<Values> {
  const { prefs } = context.app;
  // A stored text that matches no option falls back to milliseconds.
  const unitFor = (text: string) => delayTimeUnitOptions.find(({ value }) => value === text)?.value ?? 'ms';
  const rebuild: (() => void)[] = [];
  let unit = unitFor(prefs.get('delayTimeUnits'));

  const note = buildElement('span.note');
  const showNote = () => {
    const tempo = tempoContext(context);
    note.textContent = { ms: '', beats: `at ${formatTempo(tempo)}`, samples: `at ${tempo.rate} Hz` }[unit];
  };
  const select = createSelect({
    value: unit,
    options: delayTimeUnitOptions,
    label: 'Delay Time Units',
    // The unit must change first, because the rebuilt forms and the note read it.
    onChange(text) {
      unit = unitFor(text);
      prefs.set('delayTimeUnits', unit);
      for (const build of rebuild) build();
      showNote();
    },
  });
  showNote();

  return {
    select: buildParamRow('Delay Time Units', select, note),
    rows(ids) {
      const el = buildElement('div.param-form.delay-times');
      // Only the listed ids are converted; the other values pass through unchanged.
      const convertedValues = () => {
        const tempo = tempoContext(context);
        const { values } = context;
        return {
          ...values,
          ...Object.fromEntries(ids.map((id) => [id, msToUnit(Number(values[id]), unit, tempo)])),
        };
      };
      // Replaced on every rebuild, so the listener below must read this variable instead of
      // keeping a form.
      let form: ParamForm;
      const build = () => {
        const tempo = tempoContext(context);
        const params = ids.map((id) => {
          const param = paramOf(context, id, 'number');
          return { ...paramInUnit(param, unit, tempo), section: undefined };
        });
        // The limits of the parameters depend on the unit, so a new unit needs a new form and not
        // just new values.
        form = buildParamForm({ params }, convertedValues, (id, value) =>
          context.set(id, unitToMs(Number(value), unit, tempo)),
        );
        el.dataset.unit = unit;
        el.replaceChildren(form.el);
      };
      rebuild.push(build);
      build();
      // Subscribed once, outside of `build`: subscriptions last as long as the dialog, so each
      // change of unit would otherwise add another.
      context.subscribe(() => form.refresh(convertedValues()));
      return el;
    },
  };
}
