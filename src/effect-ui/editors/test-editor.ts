import type { App } from '../../core/app';
import { getEffect } from '../../effects/registry';
import { chooseEffectEditor } from '../choose-editor';
import { createTestContext, type TestContext } from '../test-context';

/** Returns a function that shows the editor of an effect without its dialog. */
export function editorStage(app: App) {
  return (id: string, options: Parameters<typeof createTestContext>[1] = {}): TestContext => {
    const context = createTestContext(getEffect(id)!, { app, ...options });
    document.body.replaceChildren(chooseEffectEditor(context.def)!(context)!);
    return context;
  };
}
