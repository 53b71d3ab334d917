import type { App } from '../app';
import type { Command } from '../command';

/** The URL of the project's page, if the build sets one. */
const projectPage: string | undefined = import.meta.env.VITE_PROJECT_PAGE;

export function registerHelp(app: App): void {
  app.commands.register(helpCommands);
}

const helpCommands: Command[] = [
  {
    id: 'help.gettingStarted',
    label: 'Getting Started',
    once: true,
    run: async (app) => (await import('./getting-started')).showGettingStarted(app),
  },
  {
    id: 'help.events',
    label: 'Show Event Log',
    enabled: (app) => app.panels.has('events'),
    run: ({ dock }) => dock?.openPanel('events'),
  },
  {
    id: 'file.runScript',
    label: 'Run Script...',
    enabled: (app) => app.files,
    run: async (app) => (await import('./run-script')).runScriptFile(app),
  },
  {
    id: 'help.about',
    label: 'About Quavelle',
    once: true,
    run: async () => (await import('./about')).showAbout(),
  },
  ...(projectPage ? projectCommands(projectPage) : []),
];

function projectCommands(page: string): Command[] {
  const issue = new URLSearchParams({ labels: 'bug', title: 'Quavelle: ' });
  const open = (address: string) => () => {
    window.open(address, '_blank', 'noopener,noreferrer');
  };
  return [
    { id: 'help.reportIssue', label: 'Report a Problem...', run: open(`${page}/issues/new?${issue}`) },
    { id: 'help.source', label: 'Source Code', run: open(page) },
  ];
}
