import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { announce } from '../../core/ui/toast';
import type { Trace } from './picture';

/** A colour for each slot. */
const analysisTraceColors = [
  '#e5484d',
  '#f08a24',
  '#e2c400',
  '#8fcf3a',
  '#2fbf57',
  '#29c4d6',
  '#3d8ef0',
  '#c25bd6',
];

interface HeldTraces {
  readonly label: string;
  readonly color: string;
  readonly traces: readonly Trace[];
}

/**
 * Held traces, shown beside the current spectrum for comparison. The button of a slot holds the current traces, or
 * clears the slot.
 */
export class HoldSlots {
  readonly el: HTMLElement;
  readonly #held: (readonly Trace[] | null)[] = analysisTraceColors.map(() => null);
  readonly #buttons: readonly HTMLButtonElement[];
  readonly #clear: HTMLButtonElement;
  readonly #capture: () => readonly Trace[];
  readonly #onChange: () => void;

  /** `capture` returns the current traces, or none without a spectrum. */
  constructor(capture: () => readonly Trace[], onChange: () => void) {
    this.#capture = capture;
    this.#onChange = onChange;
    this.#buttons = analysisTraceColors.map((color, slot) =>
      buildElement(
        'button.hold-slot',
        { type: 'button', style: { '--trace': color }, onclick: () => this.#toggle(slot) },
        String(slot + 1),
      ),
    );
    this.#clear = buildIconButton('trash-2', 'Clear held traces', {
      onclick: () => {
        this.#held.fill(null);
        this.#changed();
      },
    });
    this.el = buildElement(
      'div.holds',
      buildElement('span.unit', 'Hold:'),
      buildElement('div.hold-slots', { role: 'group', 'aria-label': 'Hold slots' }, this.#buttons),
      this.#clear,
    );
    this.#refresh();
  }

  get held(): HeldTraces[] {
    return this.#held.flatMap((traces, slot) =>
      traces ? { label: `Hold ${slot + 1}`, color: analysisTraceColors[slot], traces } : [],
    );
  }

  #toggle(slot: number): void {
    const traces = this.#capture();
    if (this.#held[slot]) {
      this.#held[slot] = null;
      announce(`Hold ${slot + 1} cleared`);
    } else if (traces.length > 0) {
      this.#held[slot] = traces;
      announce(`Trace held in slot ${slot + 1}`);
    }
    this.#changed();
  }

  #changed(): void {
    this.#refresh();
    this.#onChange();
  }

  #refresh(): void {
    for (const [slot, button] of this.#buttons.entries()) {
      const held = this.#held[slot] !== null;
      button.ariaPressed = String(held);
      button.title = held ? `Clear held trace ${slot + 1}` : `Hold the current trace in slot ${slot + 1}`;
    }
    this.#clear.disabled = this.#held.every((traces) => traces === null);
  }
}
