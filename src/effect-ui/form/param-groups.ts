/*
 * Turns sections of parameters into titled, collapsed or untitled groups, and collects a handle
 * for each control on the way. `build` chooses the arrangement from the layout, and the private
 * builders create the elements and push to `controls`. The form then goes through that list to
 * show values and to disable controls, so it has to read the list after building its groups.
 * Changes made by the user leave through the shared `set` callback.
 */
import { createDisclosure } from '../../core/ui/controls/disclosure';
import { createMeterStrip } from '../../core/ui/controls/level-meter';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import type { EffectLayout } from '../../effects/definition';
import type { EffectParam, EffectValues } from '../../effects/params';
import type { ReadoutListener } from '../editor';
import { fxGroup } from './layout';
import { createParamControl, type ParamControlOptions } from './param-control';
import { createParamKnob } from './param-knob';
import type { SetParam } from './param-number';
import type { ParamSection } from './param-sections';
import { createVerticalParamSlider } from './param-slider';

/** A control in a form, and its parameter. */
export interface FormControl {
  readonly param: EffectParam;
  show(values: EffectValues, changed?: string | null): void;
  setDisabled(disabled: boolean): void;
}

export interface ParamGroupOptions extends ParamControlOptions {
  layout: EffectLayout;
  /** Subscribes the meters of the layout. */
  onReadout?(listener: ReadoutListener): unknown;
}

/** Builds a group of controls for each section of parameters, and collects the controls. */
export class ParamGroups {
  /**
   * Grows with every call of `build`, in the order in which the controls are created.
   */
  readonly controls: FormControl[] = [];
  readonly #getValues: () => EffectValues;
  readonly #set: SetParam;
  readonly #options: ParamGroupOptions;

  constructor(getValues: () => EffectValues, set: SetParam, options: ParamGroupOptions) {
    this.#getValues = getValues;
    this.#set = set;
    this.#options = options;
  }

  build({ name, params }: ParamSection): HTMLElement {
    const { collapsed = [], vertical = [], knobs = [] } = this.#options.layout;
    // Parameters without a section get no title, and their meters are listed in the layout under
    // `main`.
    if (name === null) return fxGroup('', this.#meters('main'), this.#rows(params));
    // This comes before the other arrangements, so a collapsed section always has plain rows, and
    // a switch with its name stays among them.
    if (collapsed.includes(name)) {
      return createDisclosure(name, fxGroup('', this.#meters(name), this.#rows(params)));
    }
    // The switch of a section is recognized by its label: a boolean labelled `Compressor` in the
    // section `Compressor` moves to the title.
    const power = params.find(({ type, label }) => type === 'bool' && label === name);
    const rest = params.filter((param) => param !== power);
    const others = rest.filter(({ type }) => type !== 'number');
    // Faders and knobs take only numbers, so the remaining types go to rows beside them: below
    // faders, but above knobs. A section listed as both gets faders.
    const content = vertical.includes(name)
      ? [this.#faders(rest), this.#rows(others)]
      : knobs.includes(name)
        ? [this.#rows(others), this.#knobs(rest)]
        : [this.#rows(rest)];
    const group = fxGroup(name, this.#meters(name), ...content);
    // The group must exist by now, since the switch replaces the content of its title.
    if (power) this.#putInTitle(power, group);
    return group;
  }

  #rows(params: readonly EffectParam[]) {
    const rows = params.map((param) => {
      const control = createParamControl(param, this.#getValues, this.#set, this.#options);
      this.controls.push({ param, ...control });
      return buildElement('div', { class: `param-row ${control.kind}` }, control.cells);
    });
    // Without parameters the result is false instead of an empty container.
    return rows.length > 0 && buildElement('div.param-rows', rows);
  }

  #faders(params: readonly EffectParam[]) {
    return buildElement('div.param-faders', this.#createControls(params, createVerticalParamSlider));
  }

  #knobs(params: readonly EffectParam[]) {
    return buildElement('div.param-knobs', this.#createControls(params, createParamKnob));
  }

  #createControls(params: readonly EffectParam[], create: typeof createParamKnob): HTMLElement[] {
    return params.flatMap((param) => {
      // Narrows the type for `create` and skips the parameters that `build` passes to `#rows`
      // separately.
      if (param.type !== 'number') return [];
      const { el, ...control } = create(param, this.#getValues, this.#set);
      this.controls.push({ param, ...control });
      return [el];
    });
  }

  #meters(section: string) {
    const { layout, onReadout } = this.#options;
    const meters = layout.meters?.[section];
    // Meters need a source, so a form without `onReadout` leaves them out.
    if (!meters || !onReadout) return null;
    const strip = createMeterStrip(meters);
    onReadout(strip.feed);
    return strip.el;
  }

  /** Puts the switch of a section in place of its title. */
  #putInTitle(power: EffectParam, group: HTMLElement): void {
    // The box starts unchecked. The first `show` gives it the real state.
    const { el, box } = buildCheckBox(power.label, false);
    box.addEventListener('change', () => this.#set(power.id, box.checked));
    group.querySelector('.fx-group-title')!.replaceChildren(el);
    this.controls.push({
      param: power,
      show(values) {
        box.checked = Boolean(values[power.id]);
        // Only the look of the group changes. Its controls stay usable, so a section can be set up
        // while it is off.
        group.classList.toggle('off', !box.checked);
      },
      setDisabled(disabled) {
        box.disabled = disabled;
      },
    });
  }
}
