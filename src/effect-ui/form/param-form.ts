import { buildElement } from '../../core/ui/element';
import type { EffectDefinition, EffectLayout } from '../../effects/definition';
import type { EffectParam, EffectValues } from '../../effects/params';
import type { ReadoutListener } from '../editor';
import { fxColumns } from './layout';
import type { ParamControlOptions } from './param-control';
import './param-form.css';
import { ParamGroups } from './param-groups';
import type { SetParam } from './param-number';
import { groupParamSections } from './param-sections';
import { buildParamTable } from './param-table';

export interface ParamForm {
  readonly el: HTMLElement;
  /**
   * Shows these values. `changed` is the parameter that was set through the form, if any. Its curve is already up to
   * date.
   */
  refresh(values: EffectValues, changed?: string | null): void;
}

export interface ParamFormOptions extends ParamControlOptions {
  /** Default: the effect's. */
  params?: readonly EffectParam[];
  /** The sections to show. Null in the list: parameters without a section. Default: all. */
  sections?: readonly (string | null)[] | null;
  /** Default: the effect's. */
  layout?: EffectLayout;
  /** Subscribes the meters of the layout. */
  onReadout?(listener: ReadoutListener): unknown;
}

/**
 * Builds the controls for an effect's parameters. Stateless: reads the values with `getValues` and reports changes with
 * `set`, after which the owner of the values calls `refresh`.
 */
export function buildParamForm(
  definition: Pick<EffectDefinition, 'params' | 'layout' | 'bands'>,
  getValues: () => EffectValues,
  set: SetParam,
  options: ParamFormOptions = {},
): ParamForm {
  const { params = definition.params, layout = definition.layout ?? {}, sections } = options;
  const { table, columns = [], order = [] } = layout;
  const bands = table && buildParamTable(table, definition.bands ?? [], params, getValues, set);
  const inTable = new Set(bands?.controls.map(({ param }) => param));

  const builder = new ParamGroups(getValues, set, { ...options, layout });
  const groups = new Map(
    groupParamSections(params.filter((param) => !inTable.has(param)))
      .filter(({ name }) => !sections || sections.includes(name))
      .map((section) => [section.name, builder.build(section)]),
  );
  /** Each group is used only once. */
  const takeGroup = (name: string | null) => {
    const group = groups.get(name);
    groups.delete(name);
    return group ? [group] : [];
  };
  const sideBySide = columns.map((names) => names.flatMap(takeGroup)).filter((column) => column.length > 0);
  const orderOf = (name: string | null) => (order.includes(name) ? order.indexOf(name) : order.length);
  const others = [...groups.keys()].sort((a, b) => orderOf(a) - orderOf(b));
  const el = buildElement(
    'div.param-form',
    bands?.el,
    sideBySide.length > 0 && fxColumns(...sideBySide),
    others.flatMap(takeGroup),
  );

  const controls = [...(bands?.controls ?? []), ...builder.controls];
  const refresh = (values: EffectValues, changed: string | null = null) => {
    for (const { param, show, setDisabled } of controls) {
      show(values, changed);
      if (param.enabledIf) setDisabled(!param.enabledIf(values));
    }
  };
  refresh(getValues());
  return { el, refresh };
}
