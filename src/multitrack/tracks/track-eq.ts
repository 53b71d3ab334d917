import type { App } from '../../core/app';
import { setPressed } from '../../core/shell/command-buttons';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { parametricEq } from '../../effects/catalogue/parametric-eq';
import { normalizeValues } from '../../effects/values';
import type { SessionDocument } from '../../session/document';
import { findTrack } from '../../session/queries';
import type { Track } from '../../session/records';
import './track-eq.css';

const rangeDb = 18;

/** The built-in equalizer of a track: its response curve, its switch, and a button that opens its dialog. */
export class TrackEqControl {
  readonly el: HTMLElement;
  readonly #app: App;
  readonly #doc: SessionDocument;
  readonly #curve = buildElement('canvas', { title: 'Double-click to edit the EQ' });
  readonly #power = buildIconButton('power', 'EQ on', {
    size: 14,
    title: 'EQ On/Off',
    onclick: () => {
      const { on } = this.#track.eq;
      this.#edit({ on: !on }, on ? 'Track EQ Off' : 'Track EQ On');
      this.#doc.endGesture();
    },
  });
  #track: Track;
  #drawnEq: Track['eq'] | null = null;
  #size = { width: 0, height: 0 };

  constructor(app: App, doc: SessionDocument, track: Track, { compact = false } = {}) {
    this.#app = app;
    this.#doc = doc;
    this.#track = track;
    const edit = buildIconButton(compact ? 'pencil' : 'sliders-horizontal', 'Edit EQ', {
      size: 14,
      onclick: () => void this.#openDialog(),
    });
    this.#curve.addEventListener('dblclick', () => void this.#openDialog());
    this.el = compact
      ? buildElement(
          'div.track-eq.compact',
          createIcon('sliders-horizontal', 14),
          this.#curve,
          buildElement('div.switches', this.#power, edit),
        )
      : buildElement(
          'div.track-eq',
          { role: 'group', ariaLabel: 'EQ' },
          buildElement(
            'div.line',
            buildElement('span', 'EQ'),
            buildElement('span.spacer'),
            this.#power,
            edit,
          ),
          this.#curve,
        );
    // Reading the size at each change of the track would force a layout.
    new ResizeObserver(([{ contentRect }]) => {
      this.#size = { width: Math.round(contentRect.width), height: Math.round(contentRect.height) };
      this.draw();
    }).observe(this.#curve);
    this.update(track);
  }

  update(track: Track): void {
    this.#track = track;
    setPressed(this.#power, track.eq.on);
    if (track.eq !== this.#drawnEq) this.draw();
  }

  #edit(change: Partial<Track['eq']>, label = 'Track EQ'): void {
    const { id } = this.#track;
    const eq = findTrack(this.#doc.state, id)?.eq;
    if (eq) this.#doc.changeTrack(label, id, { eq: { ...eq, ...change } }, { coalesce: `eq:${id}` });
  }

  /** Opens the dialog. All changes in it are one undo step. */
  async #openDialog(): Promise<void> {
    const { openEffectDialog } = await import('../../effect-ui/dialog/effect-dialog');
    const { name, eq } = this.#track;
    this.#doc.endGesture();
    await openEffectDialog(this.#app, parametricEq, {
      mode: 'edit',
      title: `Track EQ: ${name}`,
      doc: null,
      values: eq.values,
      enabled: eq.on,
      onChange: (values) => this.#edit({ values }),
      onPower: (on) => this.#edit({ on }),
    });
    this.#doc.endGesture();
  }

  /** Draws the response curve. Also called after a change of the theme. */
  draw(): void {
    const canvas = this.#curve;
    const { eq } = this.#track;
    const { width, height } = this.#size;
    if (width < 8 || height < 8) return;
    this.#drawnEq = eq;
    const dpr = window.devicePixelRatio || 1;
    canvas.width = Math.round(width * dpr);
    canvas.height = Math.round(height * dpr);
    const context = canvas.getContext('2d')!;
    context.scale(dpr, dpr);
    context.fillStyle = readCssVar('--meter-bg');
    context.fillRect(0, 0, width, height);
    context.fillStyle = readCssVar('--border-soft');
    context.fillRect(0, Math.round(height / 2), width, 1);
    const frequencies = Float64Array.from({ length: width }, (_, x) => 20 * 1000 ** (x / (width - 1)));
    const values = normalizeValues(parametricEq, eq.values);
    const response = parametricEq.response!(values, frequencies, this.#doc.sampleRate);
    context.beginPath();
    response.forEach((db, x) => {
      const level = Math.min(rangeDb, Math.max(-rangeDb, db)) / rangeDb;
      context.lineTo(x, height / 2 - level * (height / 2 - 2));
    });
    context.lineWidth = 1.5;
    context.strokeStyle = readCssVar(eq.on ? '--accent' : '--text-faint');
    context.stroke();
  }
}
