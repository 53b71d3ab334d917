import { type Command, hasDocument } from './command';
import { switchCommand, switchWithStatus } from './setting-switch';

export const transportCommands: Command[] = [
  {
    id: 'transport.play',
    label: 'Play',
    enabled: hasDocument,
    run: (app) => (app.transport.plays(app.active) ? undefined : app.play()),
  },
  {
    id: 'transport.toggle',
    label: 'Play/Stop',
    enabled: hasDocument,
    run(app) {
      if (!app.transport.isRecordedInto || app.engine.playing) return app.togglePlay();
      const { cursor, view } = app.active!;
      if (cursor <= view.end + 1) return app.commands.run('transport.stop');
      // The user has scrolled back and probably wants to hear that part. Stopping would lose live audio that can't be
      // recorded again.
      app.notify(
        'The recording goes on. Stop ends it. To hear this part meanwhile, select it and use Copy to New.',
      );
    },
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
    enabled: ({ active, transport }) => transport.plays(active),
    run(app) {
      const frame = app.engine.stop();
      app.transport.playStart = null;
      app.active?.setCursor(frame);
      app.emit('transport', 'paused');
    },
  },
  switchCommand('transport.loop', 'Loop Playback', 'loop'),
  switchCommand('transport.skipSelection', 'Skip Selection', 'skipSelection'),
  switchWithStatus('prefs.toggleReturnToStart', 'Return Playhead to Start on Stop', 'returnToStart'),
  switchWithStatus('prefs.toggleStopAtSelectionEnd', 'Stop Playback at Selection End', 'stopAtSelectionEnd'),
  switchWithStatus('prefs.toggleScrubAudio', 'Play Audio While Scrubbing', 'scrubAudio'),
];
