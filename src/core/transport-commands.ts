import { type Command, hasDocument } from './command';
import { spokenSwitch, switchCommand } from './setting-switch';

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
      const ends = app.transport.isRecordedInto && !app.engine.playing;
      return ends ? app.commands.run('transport.stop') : app.togglePlay();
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
  {
    id: 'transport.loop',
    label: 'Loop Playback',
    checked: (app) => app.loop,
    run(app) {
      app.prefs.set('loop', !app.loop);
      app.transport.followLoopSetting();
    },
  },
  switchCommand('transport.skipSelection', 'Skip Selection', 'skipSelection'),
  spokenSwitch('prefs.toggleReturnToStart', 'Return Playhead to Start on Stop', 'returnToStart'),
  spokenSwitch('prefs.toggleStopAtSelectionEnd', 'Stop Playback at Selection End', 'stopAtSelectionEnd'),
  spokenSwitch('prefs.toggleScrubAudio', 'Play Audio While Scrubbing', 'scrubAudio'),
];
