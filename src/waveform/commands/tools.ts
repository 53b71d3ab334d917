import type { Command } from '../../core/command';

export const toolCommands: Command[] = [
  toolCommand('move', 'Move', 'V'),
  toolCommand('razor', 'Razor', 'R'),
  toolCommand('slip', 'Slip', 'Y'),
  toolCommand('time', 'Time Selection', 'T'),
  toolCommand('marquee', 'Marquee Selection', 'E'),
  toolCommand('lasso', 'Lasso Selection', 'D'),
  toolCommand('brush', 'Paintbrush Selection', 'P'),
  toolCommand('heal', 'Spot Healing Brush', 'B'),
];

function toolCommand(tool: string, label: string, shortcut: string): Command {
  return {
    id: `tool.${tool}`,
    label,
    shortcut,
    enabled: (app) => app.toolAvailable(tool),
    checked: (app) => app.tool === tool,
    run: (app) => app.setTool(tool),
  };
}
