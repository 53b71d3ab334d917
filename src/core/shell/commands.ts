import type { App } from '../app';
import type { Command } from '../command';
import { switchCommand } from '../setting-switch';

/** Commands for the bars of the window, the theme and the current tool. */
export const shellCommands: Command[] = [
  switchCommand('view.statusBar', 'Show Status Bar', 'statusBar'),
  switchCommand('view.editorControls', 'Show Editor Panel Controls', 'editorControls'),
  themeCommand('system', 'System'),
  themeCommand('light', 'Light'),
  themeCommand('dark', 'Dark'),
  toolCommand('move', 'Move'),
  toolCommand('razor', 'Razor'),
  toolCommand('slip', 'Slip'),
  toolCommand('time', 'Time Selection'),
  toolCommand('marquee', 'Marquee Selection'),
  toolCommand('lasso', 'Lasso Selection'),
  toolCommand('brush', 'Paintbrush Selection'),
  toolCommand('heal', 'Spot Healing Brush'),
];

/** Sets the attribute by which style sheets hide the controls of the editor. */
export function applyEditorControls({ prefs }: App): void {
  const show = () => {
    document.documentElement.dataset.editorControls = prefs.get('editorControls') ? 'on' : 'off';
  };
  show();
  prefs.on('change', (key) => {
    if (key === 'editorControls') show();
  });
}

function themeCommand(theme: string, label: string): Command {
  return {
    id: `theme.${theme}`,
    label,
    checked: ({ prefs }) => prefs.get('theme') === theme,
    run: ({ prefs }) => prefs.set('theme', theme),
  };
}

function toolCommand(tool: string, label: string): Command {
  return {
    id: `tool.${tool}`,
    label,
    enabled: (app) => app.toolAvailable(tool),
    checked: (app) => app.tool === tool,
    run: (app) => app.setTool(tool),
  };
}
