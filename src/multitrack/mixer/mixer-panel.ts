import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { isSession } from '../../core/session';
import { buildElement } from '../../core/ui/element';
import { redrawWhileShown } from '../../core/ui/frames';
import { buildIconButton } from '../../core/ui/icon-button';
import type { SessionDocument } from '../../session/document';
import { armedTracks } from '../../session/queries';
import { ChannelStrip, fewestEffectRows } from './channel-strip';
import './mixer-panel.css';

const sections = [
  ['io', 'Inputs and Outputs', 'track-io'],
  ['fx', 'Effects', 'fx'],
  ['sends', 'Sends', 'corner-down-right'],
  ['eq', 'EQ', 'sliders-horizontal'],
] as const;

const quiet = [0, 0];

/** The session in front as a row of channel strips, with its master apart at the right. */
export function createMixerPanel(app: App): PanelInstance {
  const { prefs, engine, commands } = app;
  const strips = new Map<string, ChannelStrip>();
  const toggles = sections.map(([id, label, icon]) =>
    buildIconButton(icon, label, { class: `icon-button ${id}`, onclick: () => toggleSection(id) }),
  );
  const row = buildElement('div.tracks');
  const board = buildElement(
    'div.mixer-strips',
    buildElement('div.gutter', { role: 'group', ariaLabel: 'Sections' }, toggles),
    row,
  );
  const empty = buildElement(
    'div.empty-state',
    buildElement('p', 'The Mixer shows the tracks of a multitrack session.'),
    buildElement(
      'button.button',
      {
        type: 'button',
        onclick: () => commands.run(app.documents.some(isSession) ? 'view.multitrack' : 'file.newSession'),
      },
      'Open Multitrack Session',
    ),
  );
  const el = buildElement('div.mixer-panel', board, empty);
  const { redraw, show, hide } = redrawWhileShown(draw);
  let session: SessionDocument | null = null;
  let shown = false;
  /** The selected track, once its strip was brought into sight. */
  let revealed: string | null = null;
  let routing: readonly unknown[] = [];

  function toggleSection(id: string): void {
    const collapsed = prefs.get('mixerCollapsed');
    prefs.set(
      'mixerCollapsed',
      collapsed.includes(id) ? collapsed.filter((other) => other !== id) : [...collapsed, id],
    );
  }

  function showSections(): void {
    const collapsed = prefs.get('mixerCollapsed');
    sections.forEach(([id], index) => {
      const isCollapsed = collapsed.includes(id);
      el.classList.toggle(`without-${id}`, isCollapsed);
      toggles[index].ariaExpanded = String(!isCollapsed);
    });
  }

  function rebuild(): void {
    const wanted = isSession(app.active) ? app.active : null;
    // Also while it is hidden: a closed session would stay in memory with all its audio.
    if (wanted !== session) {
      for (const { el: strip } of strips.values()) strip.remove();
      strips.clear();
      session = wanted;
    }
    if (!shown) return;
    board.hidden = !session;
    empty.hidden = session !== null;
    if (!session) return;
    const { state, selectedTrack } = session;
    const tracks = [...state.tracks, state.master].filter(
      ({ hidden }) => !hidden || !prefs.get('visibilityInMixer'),
    );
    const effects = Math.max(fewestEffectRows, ...tracks.map(({ fx }) => fx.filter(Boolean).length));
    el.style.setProperty('--effects', String(effects));
    const buses = state.tracks.flatMap(({ type, id, name, output, sends }) =>
      type === 'bus' ? [id, name, output, sends] : [],
    );
    const rerouted = buses.length !== routing.length || buses.some((part, index) => part !== routing[index]);
    routing = buses;
    for (const [id, strip] of strips) {
      if (tracks.some((track) => track.id === id)) continue;
      strip.el.remove();
      strips.delete(id);
    }
    tracks.forEach((track, index) => {
      let strip = strips.get(track.id);
      if (!strip) strips.set(track.id, (strip = new ChannelStrip(app, session!, track)));
      else if (rerouted || strip.track !== track) strip.update(track);
      strip.el.classList.toggle('selected', track.id === selectedTrack);
      if (track.type === 'master') {
        if (!strip.el.isConnected) board.append(strip.el);
      } else if (row.children[index] !== strip.el) row.insertBefore(strip.el, row.children[index] ?? null);
    });
    // What is being pressed stays under the pointer.
    if (selectedTrack !== revealed && !el.matches(':active')) {
      strips.get(selectedTrack ?? '')?.el.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    }
    revealed = selectedTrack;
    redraw();
  }

  function draw(): void {
    if (!session) return;
    const plays = app.transport.plays(session);
    const now = performance.now();
    let moves = plays;
    for (const strip of strips.values()) {
      if (plays) strip.values();
      moves = strip.meter.draw(now) || moves;
    }
    if (moves) redraw();
  }

  engine.on('meters', ({ master, tracks }) => {
    if (!shown || !session || app.active !== session) return;
    for (const [id, { meter }] of strips) {
      meter.feed(id === session.state.master.id ? master : (tracks.get(id) ?? quiet));
    }
    redraw();
  });
  engine.on('input-meter', (peaks) => {
    if (!shown || !session || app.active !== session) return;
    for (const { id } of armedTracks(session.state)) strips.get(id)?.meter.feed(peaks);
    redraw();
  });
  app.on('active', rebuild);
  app.on('transport', redraw);
  app.on('doc-change', (document, { kind }) => {
    if (document !== app.active || !isSession(document)) return;
    if (kind === 'cursor' || kind === 'automation') {
      for (const strip of strips.values()) strip.values();
    } else if (kind === 'edit' || kind === 'history' || kind === 'clip-selection') rebuild();
  });
  app.on('prefs', (key) => {
    if (key === 'mixerCollapsed') showSections();
    else if (key === 'visibilityInMixer') rebuild();
  });
  addEventListener('themechange', () => {
    for (const strip of strips.values()) strip.redraw();
  });
  showSections();

  return {
    el,
    show() {
      const opens = !shown;
      shown = true;
      rebuild();
      show();
      // Where not all has room, the faders come first.
      if (opens) board.scrollTop = board.scrollHeight;
    },
    hide() {
      shown = false;
      hide();
    },
  };
}
