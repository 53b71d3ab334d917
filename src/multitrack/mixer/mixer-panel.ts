/*
 * Lays out the strips of the active session and decides how much to refresh after an event. A
 * change of session or tracks goes through rebuild, which syncs the strips and places them. Cursor
 * and automation changes only update values, and meter levels are fed to the strips and drawn
 * later by draw, which asks for another frame while something moves. While hidden, the panel still
 * lets go of an old session but leaves the rest to show, which rebuilds.
 */
import type { App } from '../../core/app';
import { arrangeChildren } from '../../core/dock/arrange-children';
import type { PanelInstance } from '../../core/dock/panel';
import { isSession } from '../../core/session';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import type { SessionDocument } from '../../session/document';
import { TrackStrips } from '../tracks/track-strips';
import { ChannelStrip, minEffectRows } from './channel-strip';
import './mixer-panel.css';

const sections = [
  ['io', 'Inputs and Outputs', 'track-io'],
  ['fx', 'Effects', 'fx'],
  ['sends', 'Sends', 'corner-down-right'],
  ['eq', 'EQ', 'sliders-horizontal'],
] as const;

/** Shows the active session as a row of channel strips, with the master fixed at the right. */
export function createMixerPanel(app: App): PanelInstance {
  const { prefs, engine, commands } = app;
  // session is declared further down, which works because this function is first needed by a sync,
  // when session is set.
  const strips = new TrackStrips((track) => new ChannelStrip(app, session!, track));
  const toggles = sections.map(([id, label, icon]) =>
    buildIconButton(icon, label, { class: `icon-button ${id}`, onclick: () => toggleSection(id) }),
  );
  const gutter = buildElement('div.gutter', { role: 'group', ariaLabel: 'Sections' }, toggles);
  const row = buildElement('div.tracks');
  const board = buildElement('div.mixer-strips', gutter, row);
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
  let isShown = false;
  /** The selected track to whose strip the mixer has scrolled. */
  let revealedTrack: string | null = null;
  let isPressed = false;

  // Only changes the setting. The prefs event then calls showSections, so a change made elsewhere
  // shows as well.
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
    const nextSession = isSession(app.active) ? app.active : null;
    // Also while the panel is hidden, or a closed session would stay in memory with all of its audio.
    if (nextSession !== session) {
      // Both steps are needed: one drops the old session's strips, the other takes their elements
      // out of the panel.
      strips.clear();
      arrangeStrips([]);
      session = nextSession;
    }
    if (!isShown) return;
    board.hidden = !session;
    empty.hidden = session !== null;
    if (!session) return;
    const { state, selectedTrack } = session;
    // The master comes last. Hidden tracks drop out only while visibilityInMixer is on.
    const tracks = [...state.tracks, state.master].filter(
      ({ hidden }) => !hidden || !prefs.get('visibilityInMixer'),
    );
    // One number of rows for all strips: if the longest lists have 2 and 6 effects it is 6, and
    // with no more than four effects anywhere it is 4.
    const effects = Math.max(minEffectRows, ...tracks.map(({ fx }) => fx.filter(Boolean).length));
    el.style.setProperty('--effects', String(effects));
    const all = strips.sync(session, tracks);
    arrangeStrips(all);
    // A pressed control must stay under the pointer.
    if (selectedTrack !== revealedTrack && !isPressed) {
      const selected = all.find(({ track }) => track.id === selectedTrack);
      selected?.el.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    }
    // Also noted when a press prevented the scrolling, so the mixer doesn't jump at a later
    // rebuild.
    revealedTrack = selectedTrack;
    redraw();
  }

  function arrangeStrips(visibleStrips: readonly ChannelStrip[]): void {
    const isMaster = ({ track }: ChannelStrip) => track.type === 'master';
    const elements = (strips: readonly ChannelStrip[]) => strips.map(({ el }) => el);
    arrangeChildren(row, elements(visibleStrips.filter((strip) => !isMaster(strip))));
    arrangeChildren(board, [gutter, row, ...elements(visibleStrips.filter(isMaster))]);
  }

  function draw(): void {
    if (!session) return;
    const isPlaying = app.transport.plays(session);
    if (isPlaying) strips.updateValues();
    // drawMeters stands first, since after isPlaying it would be skipped during playback.
    if (strips.drawMeters() || isPlaying) redraw();
  }

  const press = () => {
    isPressed = true;
  };
  const release = () => {
    isPressed = false;
  };
  // Captured, so the press is noted before a strip's own handlers can select the track and cause a
  // rebuild.
  el.addEventListener('pointerdown', press, true);
  // On the window, because the pointer may be let go outside the panel.
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, release, true);

  engine.on('meters', (levels) => {
    if (!isShown || !session || app.active !== session) return;
    strips.feed(levels);
    redraw();
  });
  engine.on('input-meter', (peaks) => {
    if (!isShown || !session || app.active !== session) return;
    strips.feedInput(session, peaks);
    redraw();
  });
  app.on('active', rebuild);
  app.on('transport', redraw);
  app.on('doc-change', (document, { kind }) => {
    if (document !== app.active || !isSession(document)) return;
    if (kind === 'cursor' || kind === 'automation') strips.updateValues();
    else if (kind === 'edit' || kind === 'history' || kind === 'clip-selection') rebuild();
  });
  app.on('prefs', (key) => {
    if (key === 'mixerCollapsed') showSections();
    else if (key === 'visibilityInMixer') rebuild();
  });
  addEventListener('themechange', () => strips.redraw());
  // The prefs event reports changes only, so the stored state is applied once here.
  showSections();

  return {
    el,
    show() {
      const wasHidden = !isShown;
      // Must precede rebuild, which returns early while isShown is false.
      isShown = true;
      rebuild();
      show();
      // If the panel is too small for all sections, the faders are visible first.
      if (wasHidden) board.scrollTop = board.scrollHeight;
    },
    hide() {
      isShown = false;
      hide();
    },
  };
}
