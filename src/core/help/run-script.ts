import type { App } from '../app';
import type { CommandArguments } from '../command';
import type { OpenItem } from '../file-service';
import { keepsFilesInBrowser } from '../storage-place';
import { confirmDialog, showDialog } from '../ui/dialog';
import { buildElement } from '../ui/element';
import './run-script.css';

export interface ScriptResult {
  ok: boolean;
  /** The log of the script and its result, one line each. */
  output: string[];
  error?: unknown;
}

const AsyncFunction = (async () => undefined).constructor as new (
  ...source: string[]
) => (...args: unknown[]) => Promise<unknown>;

/** Opens a file picker for a script, which runs with full access after a warning. */
export async function runScriptFile(app: App): Promise<void> {
  const [file] = await app.files!.pickLocalFiles({ accept: '.js,.mjs,text/javascript', multiple: false });
  if (!file) return;
  const text = await file.text();
  const confirmed = await confirmDialog({
    title: 'Run Script',
    message:
      `Run "${file.name}"? Scripts can read all your recordings and send them away, change and close your files ` +
      `${keepsFilesInBrowser() ? 'and delete saved ones' : 'and use your Ombrix account'}, so only run scripts you trust.`,
    confirm: 'Run',
  });
  if (!confirmed) return;
  app.setStatus(`Running ${file.name}...`);
  const result = await runScriptText(app, text, file.name);
  app.setStatus(`${file.name} ${result.ok ? 'finished' : 'failed'}`);
  if (!result.ok || result.output.length > 0) await showOutput(file.name, result);
}

/**
 * Runs the text as the body of an asynchronous function with the parameters `app`, `run`, `log` and `files`. Only Run
 * Script may call this: no other external text is ever evaluated.
 */
export async function runScriptText(app: App, text: string, name = 'script'): Promise<ScriptResult> {
  const output: string[] = [];
  const log = (...values: unknown[]) => {
    output.push(values.map(toLogText).join(' '));
  };
  const run = (id: string, args?: CommandArguments) => app.commands.run(id, args);
  const files = { open: (items: OpenItem[]) => app.files?.openItems(items) };
  try {
    const source = `${text}\n//# sourceURL=${encodeURIComponent(name)}`;
    const result = await new AsyncFunction('app', 'run', 'log', 'files', source)(app, run, log, files);
    if (result !== undefined) log(result);
    return { ok: true, output };
  } catch (error) {
    return { ok: false, output, error };
  }
}

function toLogText(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
}

function showOutput(name: string, { ok, output, error }: ScriptResult): Promise<unknown> {
  const message = error instanceof Error ? error.message : String(error);
  return showDialog({
    title: `${name}: ${ok ? 'Output' : 'Error'}`,
    body: buildElement('div.script-output', [
      !ok && buildElement('p.script-error', message),
      output.length > 0 && buildElement('pre', output.join('\n')),
    ]),
    buttons: [{ label: 'Close', value: null, primary: true }],
  });
}
