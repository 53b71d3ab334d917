import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { activeSession } from '../../core/session';
import { createRack, padRackSlots, type RackSlots } from '../../effects/rack/rack';
import type { SessionDocument } from '../../session/document';
import type { Clip, Track } from '../../session/records';
import type { RackTarget, SessionTargetKind } from './rack-target';

declare module '../../core/services' {
  interface AppServices {
    /** Whether the rack shows the selected track or clip. Default: the track. */
    rackTarget?: SessionTargetKind;
  }
  interface AppEvents {
    'rack-target': [];
  }
}

/** The effects of the selected track or of the first selected clip. Null: nothing is selected. */
export function sessionRackTarget(session: SessionDocument, kind: SessionTargetKind): RackTarget | null {
  if (kind === 'track') {
    const track = session.trackSelection;
    return track ? trackTarget(session, track) : null;
  }
  const [first] = session.clipSelection;
  return first ? clipTarget(session, first) : null;
}

export function setRackTarget(app: App, kind: SessionTargetKind): void {
  app.rackTarget = kind;
  app.emit('rack-target');
}

export const rackTargetCommands: Command[] = [
  editCommand('fx.editClipEffects', 'Edit Clip Effects in Effects Rack', 'clip'),
  editCommand('fx.editTrackEffects', 'Edit Track Effects in Effects Rack', 'track'),
];

function editCommand(id: string, label: string, kind: SessionTargetKind): Command {
  return {
    id,
    label,
    enabled(app) {
      const session = activeSession(app);
      return session && sessionRackTarget(session, kind);
    },
    run(app) {
      setRackTarget(app, kind);
      app.dock?.openPanel('effects');
    },
  };
}

/** The target for a clip. Its effects have no empty slots between them. */
function clipTarget(session: SessionDocument, { id, name, fx }: Clip): RackTarget {
  const change = (slots: RackSlots, coalesce?: string) =>
    session.changeClips('Clip Effects', [id], { fx: slots.filter((slot) => slot !== null) }, { coalesce });
  return {
    kind: 'clip',
    name: name || 'Clip',
    rack: { ...createRack(), slots: padRackSlots(fx) },
    setSlots: (slots) => change(slots, `clip-fx:${id}`),
    load: ({ slots }) => change(slots),
  };
}

function trackTarget(session: SessionDocument, track: Track): RackTarget {
  const { id, name, type, fx, fxPower: power, fxIn, fxOut, fxMix } = track;
  const change = (label: string, patch: Partial<Track>, coalesce?: string) =>
    session.changeTrack(label, id, patch, { coalesce });
  const setLevels: RackTarget['setLevels'] = ({ input, output, mix }) => {
    const patch: Partial<Track> = {
      ...(input !== undefined && { fxIn: input }),
      ...(output !== undefined && { fxOut: output }),
      ...(mix !== undefined && { fxMix: mix }),
    };
    change('Track Effects', patch, `fx-levels:${id}`);
  };
  return {
    kind: 'track',
    owner: id,
    name: name || (type === 'master' ? 'Mix' : 'Track'),
    rack: { ...createRack(), slots: padRackSlots(fx), power, input: fxIn, output: fxOut, mix: fxMix },
    setSlots: (slots) => change('Track Effects', { fx: slots }, `fx:${id}`),
    setLevels,
    setPower(on) {
      session.endGesture();
      change(`Track Effects ${on ? 'On' : 'Off'}`, { fxPower: on });
    },
    load: ({ slots, input, output, mix }) =>
      change('Track Effects', { fx: slots, fxIn: input, fxOut: output, fxMix: mix }),
  };
}
