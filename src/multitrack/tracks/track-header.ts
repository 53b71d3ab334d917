import type { App } from '../../core/app';
import type { HotNumber } from '../../core/ui/controls/hot-number';
import type { Knob } from '../../core/ui/controls/knob';
import { onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { isComposing, stopTypingKeys } from '../../core/ui/text-keys';
import type { Track, TrackParameter } from '../../session/records';
import { colorItems } from '../color-menu';
import type { MultitrackView } from '../view/multitrack-view';
import { createPanField, createPanKnob, createVolumeField, createVolumeKnob } from './level-controls';
import { LevelMeter } from './level-meter';
import { TrackSendsControl } from './sends';
import { TrackEqControl } from './track-eq';
import './track-header.css';
import { describeTrackEffect, replaceEffects, SharedTrackControls, selectOnUse } from './shared-controls';
import { createTrackMenu, setMenuOptions } from './track-menu';
import type { TrackStrip } from './track-strips';

/** The group of controls that the headers show. */
export type HeaderMode = 'io' | 'fx' | 'sends' | 'eq';

const [minHeight, maxHeight, defaultHeight] = [28, 600, 124];
const reorderPixels = 4;
const maxChips = 6;

/** The layout of a header, by the height of its lane. */
const headerSizes: readonly (readonly [below: number, name: string])[] = [
  [46, 'xs'],
  [76, 'sm'],
  [118, 'md'],
  [Number.POSITIVE_INFINITY, 'lg'],
];

/** The controls of a track beside its lane. */
export class TrackHeader implements TrackStrip {
  track: Track;
  /** The effects for which the chips were created. */
  #listedEffects: Track['fx'] | null = null;
  readonly el: HTMLElement;
  readonly #view: MultitrackView;
  readonly meter = new LevelMeter();
  readonly #name = buildElement('input.track-name', {
    type: 'text',
    ariaLabel: 'Track name',
    spellcheck: false,
  });
  readonly #color = buildElement('button.color-strip', {
    type: 'button',
    ariaLabel: 'Track color',
    title: 'Track color',
    onclick: () => this.#openColorMenu(),
  });
  readonly #sharedControls: SharedTrackControls;
  readonly #paramControls = new Map<TrackParameter, { knob: Knob; number: HotNumber }>();
  readonly #power: HTMLButtonElement;
  readonly #effects = buildElement('div.effect-chips');
  readonly #sends: TrackSendsControl | null;
  readonly #eq: TrackEqControl;
  readonly #laneToggle: HTMLButtonElement;
  readonly #param: HTMLSelectElement | null;

  constructor(view: MultitrackView, track: Track) {
    this.#view = view;
    this.track = track;
    const { app, doc } = view;
    const { type } = track;
    const isAudio = type === 'audio';
    const isMaster = type === 'master';
    const run = (command: string, args: object = {}) =>
      app.commands.run(command, { id: this.track.id, ...args });
    const shared = new SharedTrackControls(app, doc, track);
    this.#sharedControls = shared;

    const grip = createIcon(
      isMaster ? 'mode-multitrack' : type === 'bus' ? 'track-bus' : 'grip-vertical',
      14,
    );
    const handle = buildElement('span.grip', { title: isMaster ? undefined : 'Drag to reorder' }, grip);
    if (!isMaster) onDrag(handle, (event) => this.#reorder(event));
    const invert = shared.addSwitch('invert', 'Invert polarity', 'Invert Polarity');
    this.#power = shared.addSwitch('fxPower', 'Track effects power', 'Track Effects Power');
    this.#sends = isMaster ? null : new TrackSendsControl(doc, track, { compact: true });
    this.#eq = new TrackEqControl(app, doc, track, { compact: true });
    this.#laneToggle = buildIconButton('chevron-right', 'Show automation lane', {
      size: 14,
      title: 'Show Automation Lane',
      onclick: () => run('mt.toggleAutomationLane'),
    });
    this.#param = isMaster
      ? null
      : createTrackMenu('Automation parameter', 'Automation Parameter', (param) =>
          run('mt.setAutomationParam', { param }),
        );
    const editEffects = buildIconButton('pencil', 'Effects', {
      size: 14,
      onclick: () => run('mt.trackEffects'),
    });
    const line = (name: string, ...parts: (Node | string | null | false)[]) =>
      buildElement(`div.line.${name}`, ...parts);

    this.el = buildElement(
      'div.track-header',
      { role: 'group', dataset: { type } },
      this.#color,
      buildElement(
        'div.lines',
        line(
          'name-line',
          handle,
          this.#name,
          shared.addSwitch('mute', 'Mute'),
          !isMaster && shared.addSwitch('solo', 'Solo'),
          isAudio && shared.addSwitch('arm', 'Arm for recording', 'Arm for Record'),
          isAudio && shared.addSwitch('monitor', 'Monitor input', 'Monitor Input'),
        ),
        line(
          'level-line',
          createIcon('volume-2', 14),
          ...this.#addParamControls('volume'),
          ...(isMaster ? [] : [createIcon('move-horizontal', 14), ...this.#addParamControls('pan')]),
          buildElement('span.spacer'),
          this.#power,
        ),
        buildElement(
          'div.mode.io',
          shared.input && line('input-line', createIcon('log-in', 14), shared.input, invert),
          line('output-line', createIcon('log-out', 14), shared.output, !shared.input && invert),
        ),
        buildElement('div.mode.fx', createIcon('fx', 14), this.#effects, editEffects),
        buildElement(
          'div.mode.sends',
          this.#sends?.el ?? buildElement('span.hint', 'No sends on the master'),
        ),
        buildElement('div.mode.eq', this.#eq.el),
        line('automation-line', this.#laneToggle, shared.mode, this.#param),
      ),
      this.meter.el,
      this.#resizeHandle(),
    );
    this.#listen(app);
    this.update(track);
  }

  update(track: Track): void {
    this.track = track;
    const { name, type, color } = track;
    this.el.style.setProperty('--track-color', color);
    if (document.activeElement !== this.#name) this.#name.value = name;
    this.el.ariaLabel = `${{ master: 'Master track', bus: 'Bus track', audio: 'Track' }[type]} ${name}`;
    this.#sharedControls.update(track);
    this.#power.hidden = !track.fx.some(Boolean);
    this.el.classList.toggle('muted', track.mute);
    if (this.#param)
      setMenuOptions(
        this.#param,
        [
          ['volume', 'Volume'],
          ['pan', 'Pan'],
        ],
        track.autoParam,
      );
    this.#laneToggle.ariaExpanded = String(track.showAutomation);
    if (track.fx !== this.#listedEffects) this.#listEffects();
    this.#sends?.update(track);
    this.#eq.update(track);
    this.meter.label = `${name} level`;
    this.updateValues();
  }

  setMode(mode: HeaderMode): void {
    this.el.dataset.mode = mode;
  }

  setHeight(lane: number, automation: number): void {
    const size = headerSizes.find(([below]) => lane < below)![1];
    this.el.style.height = `${lane + automation}px`;
    this.el.dataset.size = size;
    this.el.classList.toggle('with-lane', automation > 0);
    this.el.style.setProperty('--lane-height', `${lane}px`);
  }

  updateValues(): void {
    const { controls } = this.#view.doc;
    for (const [param, { knob, number }] of this.#paramControls) {
      const value = controls.value(this.track, param);
      knob.setValue(value);
      number.setValue(value);
      knob.classList.toggle('automated', controls.automated(this.track, param));
    }
  }

  redraw(): void {
    this.#eq.draw();
    this.meter.draw();
  }

  #listen(app: App): void {
    const { el } = this;
    const name = this.#name;
    const isField = (event: Event) => (event.target as Element).closest('input, select');
    selectOnUse(el, () => this.#view.doc.selectTrack(this.track.id));
    el.addEventListener('contextmenu', (event) => {
      if (isField(event)) return;
      event.preventDefault();
      this.#view.trackMenu(this.track.id, event.clientX, event.clientY);
    });
    name.addEventListener('keydown', (event) => {
      stopTypingKeys(event);
      if (isComposing(event)) return;
      if (event.key === 'Escape') name.value = this.track.name;
      if (event.key === 'Escape' || event.key === 'Enter') name.blur();
    });
    name.addEventListener('change', () => {
      const text = name.value.trim();
      if (text && text !== this.track.name) {
        app.commands.run('mt.renameTrack', { id: this.track.id, name: text });
      } else {
        name.value = this.track.name;
      }
    });
  }

  #addParamControls(param: TrackParameter): HTMLElement[] {
    const set = (value: number, phase: 'input' | 'change') =>
      this.#view.doc.controls.set(this.track.id, param, value, phase);
    const size = 20;
    const [knob, number] =
      param === 'volume'
        ? [createVolumeKnob({ label: 'Volume', size, set }), createVolumeField({ label: 'Volume (dB)', set })]
        : [
            createPanKnob({ label: 'Pan', size, set }),
            createPanField({ label: 'Pan', set, format: (value) => String(Math.round(value)) }),
          ];
    this.#paramControls.set(param, { knob, number });
    return [knob, number];
  }

  #listEffects(): void {
    const { fx, id } = this.track;
    this.#listedEffects = fx;
    const chips = fx.flatMap((slot, index) => {
      if (!slot) return [];
      const { name, on, power } = describeTrackEffect(this.#view.doc, id, slot, index);
      return [buildElement(on ? 'span.chip' : 'span.chip.off', power, buildElement('span', name))];
    });
    const hint = buildElement('span.hint', 'No effects');
    replaceEffects(this.#effects, chips.length > 0 ? chips.slice(0, maxChips) : [hint]);
  }

  #openColorMenu(): void {
    const { right, top } = this.#color.getBoundingClientRect();
    const { app } = this.#view;
    const { id, color: current } = this.track;
    const items = colorItems(current, (color) => app.commands.run('mt.trackColor', { id, color }));
    app.openMenu(items, { x: right, y: top, label: 'Track color' });
  }

  #resizeHandle(): HTMLElement {
    const handle = buildElement('div.resize-handle', { role: 'separator', ariaLabel: 'Resize track' });
    onDrag(handle, (press) => {
      const { height } = this.track;
      const amp = this.#view.doc.view.amp || 1;
      return {
        move: ({ clientY }) => {
          const draggedHeight = Math.round(height + (clientY - press.clientY) / amp);
          this.#view.setTrackHeight(this.track.id, Math.min(maxHeight, Math.max(minHeight, draggedHeight)));
        },
        revert: () => this.#view.setTrackHeight(this.track.id, height),
      };
    });
    handle.addEventListener('dblclick', () => {
      const { id, minimized } = this.track;
      this.#view.setTrackHeight(id, minimized ? defaultHeight : minHeight, { minimize: !minimized });
    });
    return handle;
  }

  #reorder(press: PointerEvent) {
    let moved = false;
    const finish = (cancelled: boolean) => {
      if (moved) this.#view.finishReorder(cancelled);
    };
    return {
      move: ({ clientY }: PointerEvent) => {
        moved ||= Math.abs(clientY - press.clientY) >= reorderPixels;
        if (moved) this.#view.showReorder(this.track.id, clientY);
      },
      end: () => finish(false),
      cancel: () => finish(true),
    };
  }
}
