import type { App } from '../../core/app';
import { type Command, hasDocument } from '../../core/command';
import { switchCommand } from '../../core/setting-switch';
import { centerView, zoomAroundPlayhead, zoomStepFactor, zoomToRange } from '../zoom';
import { type Edge, edgeFrame } from './in-out-points';
import { viewSpan, viewWidth } from './steps';

/** Commands that zoom and scroll in time. */
export const viewCommands: Command[] = [
  switchCommand('view.autoScroll', 'Auto-Scroll During Playback', 'autoScroll'),
  {
    id: 'view.zoomInTime',
    label: 'Zoom In (Time)',
    autoRepeats: true,
    enabled: hasDocument,
    run: (app) => zoomAroundPlayhead(app, zoomStepFactor(app)),
  },
  {
    id: 'view.zoomOutTime',
    label: 'Zoom Out (Time)',
    autoRepeats: true,
    enabled: hasDocument,
    run: (app) => zoomAroundPlayhead(app, 1 / zoomStepFactor(app)),
  },
  {
    id: 'view.zoomFull',
    label: 'Zoom Out Full (All Axes)',
    enabled: hasDocument,
    run({ active }) {
      active!.setView(0, active!.fullViewLength);
      active!.setAmp?.(1);
    },
  },
  {
    id: 'view.zoomResetTime',
    label: 'Zoom Reset (Time)',
    enabled: hasDocument,
    run: ({ active }) => active!.setView(0, active!.fullViewLength),
  },
  {
    id: 'view.zoomResetAmp',
    label: 'Zoom Reset (Amplitude)',
    enabled: ({ active }) => active?.setAmp,
    run: ({ active }) => active!.setAmp!(1),
  },
  {
    id: 'view.zoomSelection',
    label: 'Zoom to Selection',
    enabled: ({ active }) => active?.hasSelection,
    run: ({ active }) => zoomToRange(active!, active!.selection),
  },
  zoomAtEdgeCommand('view.zoomInPoint', 'Zoom In at In Point', 'start'),
  zoomAtEdgeCommand('view.zoomOutPoint', 'Zoom In at Out Point', 'end'),
  zoomWayInCommand('view.zoomWayInPoint', 'Zoom Way In at In Point', 'start'),
  zoomWayInCommand('view.zoomWayOutPoint', 'Zoom Way In at Out Point', 'end'),
  ...[1, 2, 3, 4, 5].flatMap(zoomPresetCommands),
  scrollCommand('view.scrollLeft', 'Scroll Left', -0.1),
  scrollCommand('view.scrollRight', 'Scroll Right', 0.1),
  scrollCommand('view.scrollPageLeft', 'Scroll Page Left', -1),
  scrollCommand('view.scrollPageRight', 'Scroll Page Right', 1),
  {
    id: 'view.scrollToPlayhead',
    label: 'Scroll to Playhead',
    enabled: hasDocument,
    run: (app) => centerView(app.active!, app.playhead),
  },
  {
    id: 'view.scrollToSelection',
    label: 'Scroll to Selection',
    enabled: ({ active }) => active?.hasSelection,
    run({ active }) {
      const { start, end } = active!.selection;
      centerView(active!, (start + end) / 2);
    },
  },
  {
    id: 'view.scrollToStart',
    label: 'Scroll to Start',
    enabled: hasDocument,
    run: ({ active }) => active!.setView(0, viewSpan(active!)),
  },
];

function zoomAtEdgeCommand(id: string, label: string, edge: Edge): Command {
  return {
    id,
    label,
    enabled: ({ active }) => active?.hasSelection,
    run: ({ active }) => centerView(active!, active!.selection[edge], viewSpan(active!) / 4),
  };
}

/** Zooms to four pixels per sample. */
function zoomWayInCommand(id: string, label: string, edge: Edge): Command {
  return {
    id,
    label,
    enabled: hasDocument,
    run: (app) => centerView(app.active!, edgeFrame(app, edge), Math.max(16, Math.round(viewWidth(app) / 4))),
  };
}

function zoomPresetCommands(number: number): Command[] {
  const seconds = ({ prefs }: App) => prefs.get('zoomPresets')[number] ?? 0;
  return [
    {
      id: `view.zoomPreset${number}`,
      label: `Zoom to Preset ${number}`,
      enabled: (app) => app.active && seconds(app) > 0,
      run: (app) => centerView(app.active!, app.playhead, seconds(app) * app.active!.sampleRate),
    },
    {
      id: `view.saveZoom${number}`,
      label: `Save Current Zoom to Preset ${number}`,
      enabled: hasDocument,
      run({ active, prefs }) {
        prefs.set('zoomPresets', {
          ...prefs.get('zoomPresets'),
          [number]: viewSpan(active!) / active!.sampleRate,
        });
      },
    },
  ];
}

function scrollCommand(id: string, label: string, share: number): Command {
  return {
    id,
    label,
    autoRepeats: true,
    enabled: hasDocument,
    run({ active }) {
      const { start, end } = active!.view;
      const step = share * (end - start);
      active!.setView(start + step, end + step);
    },
  };
}
