export interface KnobOptions {
  value: number;
  /** Default 0. */
  min?: number;
  /** Default 1. */
  max?: number;
  /** Default 0.01. */
  step?: number;
  /** What a double-click brings back. By default the value at the start. */
  defaultValue?: number;
  format?(value: number): string;
  /** Called while dragging. */
  onInput?(value: number): void;
  /** Called for a value that is to stay. */
  onChange?(value: number): void;
  label?: string;
  /** The arc begins at 0, not at the lowest value. */
  bipolar?: boolean;
  /** In pixels. Default 22. */
  size?: number;
}

export interface Knob extends HTMLButtonElement {
  /** Shows another value and tells nobody. */
  setValue(value: number): void;
  getValue(): number;
}

export function createKnob(options: KnobOptions): Knob {
  void options;
  throw new Error('Not there yet');
}
