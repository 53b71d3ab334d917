import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { EffectDefinition } from '../effects/definition';
import type { EffectValues } from '../effects/params';
import { EditedEffect } from './dialog/edited-effect';
import type { ReadoutListener } from './editor';

/** A dialog context for testing an editor without its dialog. */
export class TestContext extends EditedEffect {
  readonly #readouts = new Set<ReadoutListener>();

  override readonly onReadout = (listener: ReadoutListener): (() => void) => {
    this.#readouts.add(listener);
    const off = () => void this.#readouts.delete(listener);
    this.onClose(off);
    return off;
  };

  /** Sends measurements of the effect, like the engine. */
  measure(...readout: number[]): void {
    for (const listener of this.#readouts) listener(readout);
  }
}

export function createTestContext(
  def: EffectDefinition,
  { values, doc = null, app }: { values?: EffectValues; doc?: AudioDocument | null; app?: App } = {},
): TestContext {
  return new TestContext({ app: app as App, def, values, doc });
}
