import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { activeSession } from '../../core/session';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildElement } from '../../core/ui/element';
import { findTrack } from '../../session/queries';
import { createTrackMenu, setMenuOptions } from '../tracks/track-menu';
import { createStereoPanner } from './stereo-panner';
import { createSurroundPanner, type PannerTarget } from './surround-panner';
import './track-panner-panel.css';

/** Pans the selected track: between two speakers or, in a 5.1 mix, between all of them. */
export function createTrackPannerPanel(app: App): PanelInstance {
  const menu = createTrackMenu('Track', 'Track', (id) => activeSession(app)?.selectTrack(id));
  const badge = buildElement(
    'span.badge',
    { title: 'Pan follows the automation lane in this mode' },
    'Automated',
  );
  const stereo = createStereoPanner(app, (pan, phase) => {
    const current = target();
    current?.document.controls.set(current.track.id, 'pan', pan, phase);
  });
  const surround = createSurroundPanner(target);
  const note = buildElement(
    'p.note',
    'This 5.1 track plays each of its channels to the matching speaker. ' +
      'Its volume and the master fader set its level.',
  );
  const empty = buildElement(
    'div.empty-state',
    'Select an audio or bus track in a multitrack session to pan it here.',
  );
  const contents = [stereo.el, surround.el, note];
  const head = buildElement('div.panner-head', menu, badge);
  const el = buildElement('div.track-panner', head, contents, empty);
  const { redraw, show, hide } = redrawWhileShown(render);

  function target(): PannerTarget | null {
    const document = activeSession(app);
    const track = document && findTrack(document.state, document.selectedTrack);
    return track && track.type !== 'master' ? { document, track } : null;
  }

  function render(): void {
    const current = target();
    head.hidden = !current;
    empty.hidden = current !== null;
    if (!current) {
      for (const content of contents) content.hidden = true;
      return;
    }
    const { document, track } = current;
    const { tracks, master } = document.state;
    const names = tracks.map(({ id, name, type }) => [id, type === 'bus' ? `${name} (Bus)` : name] as const);
    setMenuOptions(menu, names, track.id);
    el.style.setProperty('--track-color', track.color);
    const content = master.channels !== 6 ? stereo.el : track.channels === 6 ? note : surround.el;
    for (const other of contents) other.hidden = other !== content;
    const { controls } = document;
    badge.hidden = content !== stereo.el || !controls.automated(track, 'pan');
    if (content === surround.el) surround.render(track);
    if (content !== stereo.el) return;
    stereo.show(controls.value(track, 'pan'));
    if (app.engine.playing) redraw();
  }

  app.on('active', redraw);
  app.on('transport', redraw);
  app.on('prefs', (key) => {
    if (key === 'panLaw' || key === 'panLawDb') redraw();
  });
  app.on('doc-change', (document) => {
    if (document === app.active) redraw();
  });
  return { el, render, show, hide };
}
