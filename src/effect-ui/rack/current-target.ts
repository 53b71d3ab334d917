import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { activeSession } from '../../core/session';
import type { EffectsRack } from '../../effects/rack/rack';
import { getRack, setRack } from './rack-store';
import type { RackTarget } from './rack-target';
import { sessionRackTarget } from './session-target';

/** The current target of the Effects Rack. Null: no document. A `target` of null: nothing is selected in a session. */
export function currentRackTarget(
  app: App,
): { readonly kind: RackTarget['kind']; readonly target: RackTarget | null } | null {
  const document = activeAudioDocument(app);
  if (document) return { kind: 'file', target: fileTarget(app, document) };
  const session = activeSession(app);
  const kind = app.rackTarget ?? 'track';
  return session && { kind, target: sessionRackTarget(session, kind) };
}

function fileTarget(app: App, document: AudioDocument): RackTarget {
  const change = (patch: Partial<EffectsRack>) => setRack(app, document, { ...getRack(document), ...patch });
  return {
    kind: 'file',
    name: document.name,
    rack: getRack(document),
    setSlots: (slots) => change({ slots }),
    setLevels: change,
    setPower: (power) => change({ power }),
    load: ({ slots, input, output, mix }) => change({ slots, input, output, mix }),
  };
}
