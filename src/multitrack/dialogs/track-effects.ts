import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { createRackEditor } from '../../effect-ui/rack/rack-editor';
import type { SessionDocument } from '../../session/document';
import { findTrack } from '../../session/queries';
import type { Track } from '../../session/records';

/** Sets up the effects of a track. All that is changed until the dialog closes is one step. */
export async function showTrackEffects(
  app: App,
  session: SessionDocument,
  { id, name }: Track,
): Promise<void> {
  session.endGesture();
  const { el } = createRackEditor({
    app,
    label: `${name} effects`,
    owner: () => id,
    offers: ({ needsNoisePrint }) => !needsNoisePrint,
    getSlots: () => findTrack(session.state, id)?.fx ?? [],
    setSlots: (fx) => session.changeTrack('Track Effects', id, { fx }, { coalesce: `fx:${id}` }),
  });
  await showDialog({
    title: `Track Effects: ${name}`,
    body: el,
    wide: true,
    initialFocus: '.rack-slots .slot',
    buttons: [{ label: 'Done', value: true, primary: true }],
  });
  session.endGesture();
}
