import type { Command } from '../../core/command';
import { promptText } from '../../core/ui/dialog';
import { sessionBaseName } from '../../session/media-names';
import type { SessionTemplate } from '../../session/templates';
import { sessionCommand } from './session-command';

/** Commands that create sessions and session templates. */
export const newSessionCommands: Command[] = [
  {
    id: 'file.newSession',
    label: 'Multitrack Session...',
    once: true,
    run: async (app) => (await import('../dialogs/new-session')).createNewSession(app),
  },
  sessionCommand({
    id: 'file.exportTemplate',
    label: 'Session as Template...',
    async run(session, app) {
      const text = await promptText({
        title: 'Save Session as Template',
        label: 'Template name:',
        value: sessionBaseName(session.name),
        confirm: 'Save',
        validate: (name) => (name.trim() ? null : 'Enter a name.'),
      });
      if (!text) return;
      const { templateFromSession } = await import('../../session/templates');
      const name = text.trim();
      const others = app.prefs
        .get('sessionTemplates')
        .filter((template) => (template as SessionTemplate).label?.toLowerCase() !== name.toLowerCase());
      app.prefs.set('sessionTemplates', [...others, templateFromSession(session.state, name)]);
      app.setStatus(`Saved template "${name}". Choose it in File > New > Multitrack Session.`);
    },
  }),
];
