import type { App } from '../../core/app';
import type { PrefDefaults } from '../../core/pref-defaults';
import type { BooleanPref, Prefs } from '../../core/prefs';

export type PrefKey = keyof PrefDefaults;

/** The settings that are numbers. */
type NumberKey = {
  [Key in PrefKey]: PrefDefaults[Key] extends number ? Key : never;
}[PrefKey];

type TextKey = { [Key in PrefKey]: PrefDefaults[Key] extends string ? Key : never }[PrefKey];

export type OptionValue = number | boolean | string;

export type PreferenceOption = readonly [value: OptionValue, label: string];

interface RowFields {
  readonly label: string;
  /** Shown below the control, and included in the search. */
  readonly help?: string;
  /** Additional words for the search. */
  readonly keywords?: string;
  /** While this returns false, the row is disabled. */
  enabledIf?(prefs: Prefs): boolean;
}

interface Range {
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly unit?: string;
}

export interface CheckRow extends RowFields {
  readonly type: 'check';
  readonly key: BooleanPref;
}

/** A check box with a number field beside it. */
export interface CheckNumberRow extends RowFields, Range {
  readonly type: 'checkNumber';
  readonly key: BooleanPref;
  readonly numKey: NumberKey;
}

export interface ChoiceRow extends RowFields {
  readonly type: 'select' | 'radio';
  readonly key: PrefKey;
  /** If the setting is a record: the member that the row changes. */
  readonly member?: string;
  readonly options: readonly PreferenceOption[];
}

export interface NumberRow extends RowFields, Range {
  readonly type: 'number' | 'slider';
  readonly key: NumberKey;
}

export interface TextRow extends RowFields {
  readonly type: 'text';
  readonly key: TextKey;
  readonly maxLength?: number;
}

export interface CustomControl {
  readonly el: HTMLElement;
  /** Shows the current values. */
  refresh?(): void;
}

export interface CustomRow extends RowFields {
  readonly type: 'custom';
  /** The settings that the control shows and changes. */
  readonly keys: readonly string[];
  /** Whether the control takes the full width. The label is then only used by the search. */
  readonly bare?: boolean;
  render(app: App, signal: AbortSignal): CustomControl;
}

export type PreferenceRow = CheckRow | CheckNumberRow | ChoiceRow | NumberRow | TextRow | CustomRow;

export interface PreferenceSection {
  readonly title?: string;
  readonly items: readonly PreferenceRow[];
}

/** The content of a page, from a file in `pages/`. */
export interface PageContent {
  readonly sections: readonly PreferenceSection[];
  /** Shown at the bottom of the page. */
  readonly note?: string;
}

export interface PreferencePage extends PageContent {
  readonly id: string;
  readonly label: string;
}

type Extra = Partial<Pick<RowFields, 'help' | 'keywords' | 'enabledIf'>>;

export function checkRow(key: BooleanPref, label: string, extra: Extra = {}): CheckRow {
  return { type: 'check', key, label, ...extra };
}

type Options = readonly PreferenceOption[];

export function selectRow(key: PrefKey, label: string, options: Options, extra: Extra = {}): ChoiceRow {
  return { type: 'select', key, label, options, ...extra };
}

export function radioRow(key: PrefKey, label: string, options: Options, extra: Extra = {}): ChoiceRow {
  return { type: 'radio', key, label, options, ...extra };
}

export function numberRow(key: NumberKey, label: string, extra: Range & Extra): NumberRow {
  return { type: 'number', key, label, ...extra };
}

export function sliderRow(key: NumberKey, label: string, extra: Range & Extra): NumberRow {
  return { type: 'slider', key, label, ...extra };
}

/** Options for numbers, with a unit. */
export function numbers(unit: string, ...values: number[]): PreferenceOption[] {
  return values.map((value) => [value, unit ? `${value} ${unit}` : String(value)]);
}

/** For `enabledIf`: enables a row while this setting is on. */
export function whenOn(key: BooleanPref): (prefs: Prefs) => boolean {
  return (prefs) => Boolean(prefs.get(key));
}

/** The settings that a row changes. */
export function rowKeys(row: PreferenceRow): readonly string[] {
  if (row.type === 'custom') return row.keys;
  return row.type === 'checkNumber' ? [row.key, row.numKey] : [row.key];
}

export function pageKeys({ sections }: PreferencePage): string[] {
  return [...new Set(sections.flatMap(({ items }) => items.flatMap(rowKeys)))];
}
