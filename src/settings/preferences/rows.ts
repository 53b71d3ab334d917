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

/** A value with the words that stand for it. */
export type PreferenceOption = readonly [value: OptionValue, label: string];

interface RowFields {
  readonly label: string;
  /** Stands under the control, and is searched. */
  readonly help?: string;
  /** Words that only the search sees. */
  readonly keywords?: string;
  /** While it answers false, the row can be read but not used. */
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

/** A check box with a number of its own beside it. */
export interface CheckNumberRow extends RowFields, Range {
  readonly type: 'checkNumber';
  readonly key: BooleanPref;
  readonly numKey: NumberKey;
}

export interface ChoiceRow extends RowFields {
  readonly type: 'select' | 'radio';
  readonly key: PrefKey;
  /** Where the setting is a record: the member that the row is about. */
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
  /** Shows the settings as they are now. */
  refresh?(): void;
}

export interface CustomRow extends RowFields {
  readonly type: 'custom';
  /** The settings that the control shows and changes. */
  readonly keys: readonly string[];
  /** Takes the full width; the label is only searched. */
  readonly bare?: boolean;
  render(app: App, shown: AbortSignal): CustomControl;
}

export type PreferenceRow = CheckRow | CheckNumberRow | ChoiceRow | NumberRow | TextRow | CustomRow;

export interface PreferenceSection {
  readonly title?: string;
  readonly items: readonly PreferenceRow[];
}

/** What a file in `pages/` says of its page. */
export interface PageContent {
  readonly sections: readonly PreferenceSection[];
  /** Stands at the foot of the page. */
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

/** Options that are named as they are. */
export function numbers(unit: string, ...values: number[]): PreferenceOption[] {
  return values.map((value) => [value, unit ? `${value} ${unit}` : String(value)]);
}

/** For a row's `enabledIf`: it can be used while this setting is on. */
export function whenOn(key: BooleanPref): (prefs: Prefs) => boolean {
  return (prefs) => Boolean(prefs.get(key));
}

/** Every setting that a row owns. */
export function rowKeys(row: PreferenceRow): readonly string[] {
  if (row.type === 'custom') return row.keys;
  return row.type === 'checkNumber' ? [row.key, row.numKey] : [row.key];
}

export function pageKeys({ sections }: PreferencePage): string[] {
  return [...new Set(sections.flatMap(({ items }) => items.flatMap(rowKeys)))];
}
