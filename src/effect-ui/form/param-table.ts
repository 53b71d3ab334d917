import { blockControl } from '../../core/ui/controls/block-control';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import type { EffectBand, EffectLayout } from '../../effects/definition';
import type { EffectParam, EffectValues } from '../../effects/params';
import type { FormControl } from './param-groups';
import { createParamNumber, type SetParam } from './param-number';
import './param-table.css';

type TableLayout = NonNullable<EffectLayout['table']>;

/** A table of bands, with a column for each band and a row for each setting. Null if no band is visible. */
export function buildParamTable(
  { label, rows }: TableLayout,
  bands: readonly EffectBand[],
  params: readonly EffectParam[],
  getValues: () => EffectValues,
  set: SetParam,
): { el: HTMLElement; controls: FormControl[] } | null {
  const visible = new Map(params.flatMap((param) => (param.hidden ? [] : [[param.id, param]])));
  const shown = bands.flatMap((band, i) => {
    const section = visible.get(String(band.freq))?.section;
    return section ? [{ band, section, column: band.short ?? `${i + 1}` }] : [];
  });
  if (shown.length === 0) return null;
  const controls: FormControl[] = [];
  const cellOf = (
    { band, section, column }: (typeof shown)[number],
    settings: TableLayout['rows'][number]['settings'],
  ) => {
    const setting = settings.find((each) => band[each] !== undefined);
    const param = setting && visible.get(String(band[setting]));
    const cell = param && createCell(param, section, column, getValues, set);
    if (!cell) return buildElement('td');
    controls.push({ param, ...cell });
    return buildElement('td', cell.el);
  };
  const table = buildElement(
    'table',
    { 'aria-label': label, style: { '--columns': String(shown.length) } },
    buildElement(
      'thead',
      buildElement(
        'tr',
        buildElement('td'),
        shown.map(({ section, column }) => buildElement('th', { scope: 'col', title: section }, column)),
      ),
    ),
    buildElement(
      'tbody',
      rows.map((row) =>
        buildElement(
          'tr',
          buildElement('th', { scope: 'row' }, row.label),
          shown.map((column) => cellOf(column, row.settings)),
        ),
      ),
    ),
  );
  return { el: buildElement('div.param-table', table), controls };
}

function createCell(
  param: EffectParam,
  section: string,
  column: string,
  getValues: () => EffectValues,
  set: SetParam,
): (Omit<FormControl, 'param'> & { el: HTMLElement }) | null {
  const { id } = param;
  const label = `${section} ${param.label}`;
  const reason = {};
  const blockable = (el: HTMLElement) => ({
    el,
    setDisabled: (disabled: boolean) => blockControl(el, reason, disabled),
  });
  if (param.type === 'bool') {
    const button = buildElement(
      'button.lit-button',
      {
        type: 'button',
        'aria-label': `${section} on`,
        onclick: () => set(id, !getValues()[id]),
      },
      column,
    );
    const show = (values: EffectValues) => {
      const on = Boolean(values[id]);
      button.ariaPressed = String(on);
      button.title = `Turn ${section} ${on ? 'off' : 'on'}`;
    };
    return { ...blockable(button), show };
  }
  if (param.type === 'choice') {
    const onChange = (text: string) =>
      set(id, param.options.find(({ value }) => String(value) === text)?.value);
    const select = createSelect({ options: param.options, onChange, label });
    const show = (values: EffectValues) => {
      select.value = String(values[id]);
    };
    return { ...blockable(select), show };
  }
  if (param.type !== 'number') return null;
  const hot = createParamNumber(param, getValues, set, { label });
  return { ...blockable(hot), show: (values) => hot.setValue(Number(values[id])) };
}
