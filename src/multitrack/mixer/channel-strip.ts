/*
 * Builds one track's column in the mixer and keeps it in step with the session. Input from the
 * fader, the volume field and the pan knob goes through #set to the session's controls, and
 * updateValues reads the current values back, so the fader and the field agree. update takes over
 * an edited track and ends with updateValues, which can also run alone when just the levels move.
 * The parts of a strip are chosen from the track's type in the constructor and stay fixed after
 * that.
 */
import type { App } from '../../core/app';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import type { SessionDocument } from '../../session/document';
import type { Track, TrackParameter } from '../../session/records';
import { faderDbToPosition } from '../fader-curve';
import { formatPan } from '../level-text';
import { createPanKnob, createVolumeField } from '../tracks/level-controls';
import { LevelMeter } from '../tracks/level-meter';
import { TrackSendsControl } from '../tracks/sends';
import {
  describeTrackEffect,
  replaceEffects,
  SharedTrackControls,
  selectOnUse,
} from '../tracks/shared-controls';
import { TrackEqControl } from '../tracks/track-eq';
import type { TrackStrip } from '../tracks/track-strips';
import { createVerticalFader } from './vertical-fader';

/**
 * Strips with fewer effects are filled up to this number with free rows. The mixer panel uses it
 * as the lower bound for the rows it lays out.
 */
export const minEffectRows = 4;
/** In pixels. Shorter faders show fewer scale marks. */
const minFaderHeightForMarks = 170;
const faderScaleMarks = [15, 10, 5, 0, -5, -10, -20, -30, -40, -60];
const meterScaleMarks = [0, -12, -24, -36, -48, -60];

/** The mixer channel of a track, in the order of the signal flow: inputs at the top, level at the bottom. */
export class ChannelStrip implements TrackStrip {
  readonly el: HTMLElement;
  readonly meter = new LevelMeter();
  /**
   * The latest state of the track. update replaces it, and #set and the effect list read it.
   */
  track: Track;
  /** The effects for which the rows were created. */
  #listedEffects: Track['fx'] | null = null;
  readonly #doc: SessionDocument;
  readonly #sharedControls: SharedTrackControls;
  readonly #effects = buildElement('div.effect-rows');
  readonly #sends: TrackSendsControl | null;
  readonly #eq: TrackEqControl;
  readonly #name = buildElement('span', { translate: 'no' });
  readonly #panText = buildElement('span.pan-text', { translate: 'no' });
  /** The pan in the text. During a drag, the knob changes first. */
  #displayedPan = Number.NaN;
  readonly #pan = createPanKnob({
    label: 'Pan',
    size: 26,
    set: (value, phase) => this.#set('pan', value, phase),
  });
  readonly #fader = createVerticalFader({
    value: 0,
    label: 'Volume',
    // The fader has a callback for each phase, while the knob and the field pass the phase
    // themselves.
    onInput: (value) => this.#set('volume', value, 'input'),
    onChange: (value) => this.#set('volume', value, 'change'),
  });
  readonly #volume = createVolumeField({
    label: 'Volume (dB)',
    set: (value, phase) => this.#set('volume', value, phase),
  });

  constructor(app: App, doc: SessionDocument, track: Track) {
    this.#doc = doc;
    this.track = track;
    const shared = new SharedTrackControls(app, doc, track);
    this.#sharedControls = shared;
    const { type } = track;
    const isAudio = type === 'audio';
    const isMaster = type === 'master';
    this.#sends = isMaster ? null : new TrackSendsControl(doc, track);
    this.#eq = new TrackEqControl(app, doc, track);
    const line = (...content: (Node | string | null | false)[]) => buildElement('div.line', ...content);
    const spacer = () => buildElement('span.spacer');
    const typeIcon = isMaster ? 'mode-multitrack' : type === 'bus' ? 'track-bus' : null;
    const editEffects = (adds = false) => app.commands.run('mt.trackEffects', { id: track.id, adds });
    // The rows are replaced whenever the effects change, so the listener sits on their container.
    // A click on a power switch lies outside .effect-name and is ignored here. A free row asks to
    // add an effect.
    this.#effects.addEventListener('click', ({ target }) => {
      const row = (target as Element).closest('.effect-name')?.parentElement;
      if (row) editEffects(row.classList.contains('free'));
    });
    this.el = buildElement(
      'section.channel-strip',
      { dataset: { type } },
      buildElement(
        'div.section.io',
        shared.input ? line(createIcon('log-in', 14), shared.input) : line(),
        line(
          createIcon('log-out', 14),
          shared.output,
          spacer(),
          shared.addSwitch('invert', 'Invert polarity', 'Invert Polarity'),
        ),
      ),
      buildElement(
        'div.section.fx',
        line(
          'Effects',
          spacer(),
          shared.addSwitch('fxPower', 'Effects power', 'Effects Power'),
          buildIconButton('pencil', 'Edit effects', {
            size: 14,
            title: 'Edit Effects',
            // Wrapped, or the click event would arrive as adds and count as true.
            onclick: () => editEffects(),
          }),
        ),
        this.#effects,
      ),
      buildElement('div.section.sends', this.#sends?.el),
      buildElement('div.section.eq', this.#eq.el),
      buildElement('div.pan', !isMaster && [this.#pan, this.#panText]),
      buildElement('div.automation', shared.mode),
      buildElement(
        'div.switches',
        shared.addSwitch('mute', 'Mute'),
        !isMaster && shared.addSwitch('solo', 'Solo'),
        isAudio && shared.addSwitch('arm', 'Arm for Record'),
        isAudio && shared.addSwitch('monitor', 'Monitor input', 'Monitor Input'),
      ),
      buildElement(
        'div.level',
        buildScale(faderScaleMarks, faderDbToPosition, (db) => (db > 0 ? `+${db}` : String(db))),
        this.#fader,
        this.meter.el,
        buildScale(meterScaleMarks, (db) => (60 + db) / 60, String),
      ),
      buildElement('div.volume', this.#volume),
      buildElement('div.name', typeIcon && createIcon(typeIcon, 14), this.#name),
    );
    selectOnUse(this.el, () => doc.selectTrack(track.id));
    // A container query would be evaluated at each layout, and lay out the strip twice.
    new ResizeObserver(([{ contentRect }]) => {
      this.el.classList.toggle('low', contentRect.height < minFaderHeightForMarks);
    }).observe(this.#fader);
    // Fills in what was only built so far: name, colour, effects and levels.
    this.update(track);
  }

  update(track: Track): void {
    // The track must be stored first, because #listEffects and updateValues read it from the
    // field.
    this.track = track;
    const { name, color, type } = track;
    this.el.style.setProperty('--track-color', color);
    this.el.ariaLabel = `${type === 'master' ? 'Master' : name} channel strip`;
    // The title doubles as the record of the displayed name, so an unchanged name touches no text.
    if (this.#name.title !== name) this.#name.textContent = this.#name.title = name;
    this.el.classList.toggle('muted', track.mute);
    this.#fader.ariaLabel = `${name} volume`;
    this.meter.label = `${name} level`;
    this.#sharedControls.update(track);
    this.#sends?.update(track);
    this.#eq.update(track);
    // Compared by identity: the rows are rebuilt for a new fx array only, so a change inside the
    // old array would go unnoticed.
    if (track.fx !== this.#listedEffects) this.#listEffects();
    this.updateValues();
  }

  #listEffects(): void {
    const { fx, id } = this.track;
    this.#listedEffects = fx;
    // Empty slots give no row here, but index still counts them. For [a, null, b], b becomes the
    // second row but is described with index 2, its place in the track.
    const rows = fx.flatMap((slot, index) => {
      if (!slot) return [];
      const { name: effect, on, power } = describeTrackEffect(this.#doc, id, slot, index);
      const label = `${effect}, edit effects${on ? '' : ' (off)'}`;
      return [effectRow(on ? '' : 'off', effect, label, power)];
    });
    // Fills up to four rows: two effects are followed by the free rows 3 and 4, and four or more
    // effects by none.
    for (let row = rows.length; row < minEffectRows; row++) {
      rows.push(effectRow('free', '', `Empty effect slot ${row + 1}, add an effect`));
    }
    replaceEffects(this.#effects, rows);
  }

  updateValues(): void {
    const { controls } = this.#doc;
    const { track } = this;
    const volume = controls.value(track, 'volume');
    // A fader that already stands at the value, as after its own input, is left alone.
    if (this.#fader.getValue() !== volume) this.#fader.setValue(volume);
    this.#volume.setValue(volume);
    this.#fader.classList.toggle('automated', controls.automated(track, 'volume'));
    const pan = controls.value(track, 'pan');
    this.#pan.setValue(pan);
    // #displayedPan starts as NaN, which equals nothing, so the first call writes the text.
    // Whatever follows this return is skipped while the pan stays the same, so other updates
    // belong above it.
    if (pan === this.#displayedPan) return;
    this.#displayedPan = pan;
    this.#panText.textContent = formatPan(pan);
  }

  redraw(): void {
    this.#eq.draw();
    this.meter.draw();
  }

  #set(param: TrackParameter, value: number, phase: 'input' | 'change'): void {
    this.#doc.controls.set(this.track.id, param, value, phase);
  }
}

function effectRow(state: string, name: string, label: string, power?: HTMLElement): HTMLElement {
  const edit = buildElement('button.effect-name', { type: 'button', ariaLabel: label, title: label }, name);
  return buildElement('div.effect-row', { class: `effect-row ${state}` }, power, edit);
}

/**
 * positionOf turns a level into the --place of its mark. On the meter scale, -12 dB is at (60 -
 * 12) / 60 = 0.8, and -60 dB at 0.
 */
function buildScale(
  marks: readonly number[],
  positionOf: (db: number) => number,
  format: (db: number) => string,
): HTMLElement {
  return buildElement(
    'div.scale',
    { 'aria-hidden': 'true' },
    marks.map((db) =>
      buildElement(
        db === 0 ? 'span.zero' : 'span',
        { style: { '--place': String(positionOf(db)) } },
        format(db),
      ),
    ),
  );
}
