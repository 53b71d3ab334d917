import { expect, test } from 'vitest';
import { AudioEngine } from '../../engine/engine';
import { App } from '../app';
import { Prefs } from '../prefs';
import { runScriptText } from './run-script';

test.each([
  ['return 42', true, ['42']],
  ['log("two", "texts"); log({ gain: 3 }, undefined)', true, ['two texts', '{"gain":3} undefined']],
  ['log(await run("greet", { name: "Ada" }))', true, ['Hello Ada']],
  ['log("before"); await Promise.reject(new Error("late"))', false, ['before']],
  ['this is no script', false, []],
  ['// a comment at the end', true, []],
])('%s', async (text, ok, output) => {
  const app = new App(new AudioEngine(), new Prefs(null));
  app.commands.register({ id: 'greet', label: 'Greet', run: (_, args) => `Hello ${args?.name}` });
  expect(await runScriptText(app, text, 'my script.js')).toMatchObject({ ok, output });
});
