import type { App } from '../../core/app';
import { playOnSpace } from '../../core/shell/keyboard';
import { showDialog } from '../../core/ui/dialog';
import { createRackEditor } from '../../effect-ui/rack/rack-editor';
import { padRackSlots } from '../../effects/rack/rack';
import type { SessionDocument } from '../../session/document';
import { findTrack } from '../../session/queries';
import type { Track } from '../../session/records';

/**
 * Opens the effects rack of a track. All changes until the dialog closes are one undo step. `opensChooser` opens the
 * menu of effects for the first empty slot.
 */
export async function showTrackEffects(
  app: App,
  session: SessionDocument,
  { id, name }: Track,
  opensChooser = false,
): Promise<void> {
  session.endGesture();
  const getSlots = () => findTrack(session.state, id)?.fx ?? [];
  const { el, chooser } = createRackEditor({
    app,
    label: `${name} effects`,
    owner: () => id,
    offers: ({ needsNoisePrint }) => !needsNoisePrint,
    getSlots,
    setSlots: (fx) => session.changeTrack('Track Effects', id, { fx }, { coalesce: `fx:${id}` }),
  });
  const closed = showDialog({
    title: `Track Effects: ${name}`,
    body: el,
    wide: true,
    initialFocus: '.rack-slots .slot',
    buttons: [{ label: 'Done', value: true, primary: true }],
  });
  playOnSpace(el.closest<HTMLElement>('.dialog')!, () => app.commands.run('transport.toggle'));
  const free = padRackSlots(getSlots()).indexOf(null);
  if (opensChooser && free >= 0) chooser(free);
  await closed;
  session.endGesture();
}
