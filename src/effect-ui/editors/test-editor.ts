import type { App } from '../../core/app';
import { getEffect } from '../../effects/registry';
import { chooseEffectEditor } from '../choose-editor';
import { createTestContext, type TestContext } from '../test-context';

/** Gives a function that shows the editor which an effect has in its dialog, alone on the page. */
export function editorStage(app: App) {
  return (id: string, options: Parameters<typeof createTestContext>[1] = {}): TestContext => {
    const context = createTestContext(getEffect(id)!, { app, ...options });
    document.body.replaceChildren(chooseEffectEditor(context.def)!(context)!);
    return context;
  };
}
