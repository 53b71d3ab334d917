/** A number that can be dragged, typed over and changed by keys. */
export interface HotNumberOptions {
  value: number;
  min?: number;
  max?: number;
  /** The grid of values, and how far a key or `pixelsPerStep` pixels of a drag move. Default 1. */
  step?: number;
  format?(value: number): string;
  /** Shows number and unit apart, in place of `format`. */
  parts?(value: number): readonly [number: string, unit: string];
  /** What the text field begins with. By default the shown text without its unit. */
  editText?(value: number): string;
  /** NaN for what is no number. */
  parse?(text: string): number;
  /** Called while dragging. */
  onInput?(value: number): void;
  /** Called for a value that is to stay: typed, set by a key, or where a drag ended. */
  onChange?(value: number): void;
  label?: string;
  pixelsPerStep?: number;
  /** What a double-click brings back. */
  defaultValue?: number;
}

export interface HotNumber extends HTMLButtonElement {
  /** Shows another value and tells nobody. */
  setValue(value: number): void;
  getValue(): number;
}

export function createHotNumber(options: HotNumberOptions): HotNumber {
  void options;
  throw new Error('Not there yet');
}
