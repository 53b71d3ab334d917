import { audioCommand } from '../../audio/audio-command';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { hasDocument } from '../../core/command';
import { switchCommand } from '../../core/setting-switch';
import { centreView, zoomAroundPlayhead, zoomStepFactor } from '../../timeline/zoom';

const amplitudeStep = 1.5;

export const viewCommands: Command[] = [
  editorCommand('view.waveform', 'Waveform Editor', 'audio', 'file.newAudio', '9'),
  editorCommand('view.multitrack', 'Multitrack Editor', 'session', 'file.newSession', '0'),
  switchCommand('view.hud', 'Show HUD', 'hud', 'Shift+U'),
  switchCommand('view.statusBar', 'Show Status Bar', 'statusBar'),
  switchCommand('view.autoScroll', 'Auto-Scroll During Playback', 'autoScroll'),
  switchCommand('view.clipFadeHandles', 'Show Fade Handles', 'clipFadeHandles'),
  {
    id: 'view.zoomInTime',
    label: 'Zoom In (Time)',
    shortcut: '=',
    altShortcuts: ['Shift+=', '+'],
    enabled: hasDocument,
    run: (app) => zoomAroundPlayhead(app, zoomStepFactor(app)),
  },
  {
    id: 'view.zoomOutTime',
    label: 'Zoom Out (Time)',
    shortcut: '-',
    enabled: hasDocument,
    run: (app) => zoomAroundPlayhead(app, 1 / zoomStepFactor(app)),
  },
  audioCommand({
    id: 'view.zoomInAmp',
    label: 'Zoom In (Amplitude)',
    shortcut: 'Alt+=',
    run: (document) => document.setAmp(document.view.amp * amplitudeStep),
  }),
  audioCommand({
    id: 'view.zoomOutAmp',
    label: 'Zoom Out (Amplitude)',
    shortcut: 'Alt+-',
    run: (document) => document.setAmp(document.view.amp / amplitudeStep),
  }),
  {
    id: 'view.zoomFull',
    label: 'Zoom Out Full (All Axes)',
    shortcut: '\\',
    enabled: hasDocument,
    run({ active }) {
      active!.setView(0, Math.max(active!.length, active!.sampleRate));
      active!.setAmp?.(1);
    },
  },
  {
    id: 'view.zoomSelection',
    label: 'Zoom to Selection',
    shortcut: 'Shift+\\',
    enabled: ({ active }) => active?.hasSelection,
    run({ active }) {
      const { start, end } = active!.selection;
      const margin = (end - start) * 0.02;
      active!.setView(start - margin, end + margin);
    },
  },
  zoomAtEdgeCommand('view.zoomInPoint', 'Zoom In at In Point', 'start'),
  zoomAtEdgeCommand('view.zoomOutPoint', 'Zoom In at Out Point', 'end'),
  ...[1, 2, 3, 4, 5].flatMap(zoomPresetCommands),
  {
    id: 'view.scrollToPlayhead',
    label: 'Scroll to Playhead',
    enabled: hasDocument,
    run: (app) => centreView(app.active!, app.playhead),
  },
  themeCommand('system', 'System'),
  themeCommand('light', 'Light'),
  themeCommand('dark', 'Dark'),
];

/** Goes to the first open document of a kind, or makes one. */
function editorCommand(id: string, label: string, kind: string, create: string, shortcut: string): Command {
  return {
    id,
    label,
    shortcut,
    enabled: ({ commands, documents }) =>
      commands.get(create) || documents.some((open) => open.kind === kind),
    checked: ({ active }) => active?.kind === kind,
    run(app) {
      if (app.active?.kind === kind) return;
      const document = app.documents.find((open) => open.kind === kind);
      if (document) app.activate(document);
      else return app.commands.run(create);
    },
  };
}

function zoomAtEdgeCommand(id: string, label: string, edge: 'start' | 'end'): Command {
  return {
    id,
    label,
    enabled: ({ active }) => active?.hasSelection,
    run({ active }) {
      const { start, end } = active!.view;
      centreView(active!, active!.selection[edge], (end - start) / 4);
    },
  };
}

function zoomPresetCommands(number: number): Command[] {
  const seconds = ({ prefs }: App) => Number(prefs.get('zoomPresets')[number]);
  return [
    {
      id: `view.zoomPreset${number}`,
      label: `Zoom to Preset ${number}`,
      enabled: (app) => app.active && seconds(app) > 0,
      run: (app) => centreView(app.active!, app.playhead, seconds(app) * app.active!.sampleRate),
    },
    {
      id: `view.saveZoom${number}`,
      label: `Save Current Zoom to Preset ${number}`,
      enabled: hasDocument,
      run({ active, prefs }) {
        const { start, end } = active!.view;
        prefs.set('zoomPresets', {
          ...prefs.get('zoomPresets'),
          [number]: (end - start) / active!.sampleRate,
        });
      },
    },
  ];
}

function themeCommand(theme: string, label: string): Command {
  return {
    id: `theme.${theme}`,
    label,
    checked: ({ prefs }) => prefs.get('theme') === theme,
    run: ({ prefs }) => prefs.set('theme', theme),
  };
}
