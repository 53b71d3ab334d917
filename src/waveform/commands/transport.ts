import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { hasDocument } from '../../core/command';
import type { AppDocument } from '../../core/documents/document';
import { markerEdges } from '../../core/documents/markers';
import { switchCommand } from '../../core/setting-switch';
import { jumpPlayheadTo } from '../../timeline/playhead';

/** A stop this close behind the playhead is passed over, so that Previous gets on while playing. */
const previousSlackSeconds = 0.05;

export const transportCommands: Command[] = [
  {
    id: 'transport.play',
    label: 'Play',
    enabled: hasDocument,
    run: (app) => (app.engine.playing ? undefined : app.play()),
  },
  {
    id: 'transport.toggle',
    label: 'Play/Stop',
    shortcut: 'Space',
    enabled: hasDocument,
    run: (app) => app.togglePlay(),
  },
  {
    id: 'transport.stop',
    label: 'Stop',
    enabled: ({ engine, recorder, recording, canReturn }) =>
      engine.playing || recorder?.active || recording || canReturn,
    run(app) {
      if (app.recorder?.active) return app.recorder.stop();
      return app.recording ? app.commands.run('transport.record') : app.stop();
    },
  },
  {
    id: 'transport.pause',
    label: 'Pause',
    enabled: ({ engine }) => engine.playing,
    run(app) {
      const frame = app.engine.stop();
      app.transport.playStart = null;
      app.active?.setCursor(frame);
      app.emit('transport', 'paused');
    },
  },
  moveCommand('transport.previous', 'Move Playhead to Previous', 'Home', ({ playhead, active }) => {
    const limit = playhead - previousSlackSeconds * active!.sampleRate;
    return Math.max(0, ...stops(active!).filter((frame) => frame < limit));
  }),
  moveCommand('transport.next', 'Move Playhead to Next', 'End', ({ playhead, active }) =>
    Math.min(active!.length, ...stops(active!).filter((frame) => frame > playhead + 1)),
  ),
  moveCommand('transport.toStart', 'Move Playhead to Beginning', 'Mod+ArrowLeft', () => 0),
  moveCommand('transport.toEnd', 'Move Playhead to End', 'Mod+ArrowRight', ({ active }) => active!.length),
  windCommand('transport.rewind', 'Rewind', 'Alt+[', -1),
  windCommand('transport.forward', 'Fast Forward', 'Alt+]', 1),
  {
    id: 'transport.loop',
    label: 'Loop Playback',
    shortcut: 'Mod+L',
    checked: (app) => app.loop,
    run(app) {
      const { engine, prefs, transport } = app;
      prefs.set('loop', !app.loop);
      if (engine.playing) engine.setLoop(app.loop ? transport.loopRange() : null);
      app.emit('transport', engine.state);
    },
  },
  switchCommand('transport.skipSelection', 'Skip Selection', 'skipSelection'),
];

/** Where Previous and Next halt between the document's two ends. */
function stops({ state, selection, hasSelection }: AppDocument): number[] {
  return [...markerEdges(state?.markers ?? []), ...(hasSelection ? [selection.start, selection.end] : [])];
}

function moveCommand(id: string, label: string, shortcut: string, target: (app: App) => number): Command {
  return {
    id,
    label,
    shortcut,
    enabled: hasDocument,
    run: (app) => jumpPlayheadTo(app, target(app)),
  };
}

/** A second at a press; less while the button is held, which runs the command many times a second. */
function windCommand(id: string, label: string, shortcut: string, direction: 1 | -1): Command {
  return {
    id,
    label,
    shortcut,
    enabled: hasDocument,
    run: (app, args) =>
      jumpPlayheadTo(app, app.playhead + direction * (args?.shuttle ? 0.25 : 1) * app.active!.sampleRate),
  };
}
