import type { App } from '../core/app';
import { isCancellation } from '../core/command';
import { failureText } from '../core/failure-text';
import { pluralize } from '../core/pluralize';
import { runWithProgress } from '../core/ui/progress';
import { announce } from '../core/ui/toast';
import { untilAborted } from '../core/until-aborted';
import type { SessionDocument } from '../session/document';
import { findClip } from '../session/queries';
import type { RemixPlan } from '../session/remix/plan';
import { type RemixSettings, remixSpan } from '../session/remix/settings';
import { isStretchActive, stretchSettings } from '../session/stretch/settings';
import { clipRemixer } from '../session-work/music/remixer';

/**
 * Remixes a clip and reports the result. The first time, the music is analysed with a progress dialog. If the user
 * cancels that, the analysis continues in the background for the next request.
 */
export async function runRemix(
  app: App,
  session: SessionDocument,
  label: string,
  clipId: string,
  settings: Partial<RemixSettings>,
): Promise<RemixPlan | null> {
  const clip = findClip(session.state, clipId);
  if (!clip) return null;
  const remixer = clipRemixer(app, session);
  const { sourceId } = remixSpan(clip);
  try {
    if (!remixer.analysisOf(sourceId)) {
      await runWithProgress('Analysing Music', (signal, onProgress) =>
        untilAborted(remixer.analysis(sourceId, { onProgress }), signal),
      );
    }
    const plan = await remixer.remix(label, clipId, settings);
    if (!plan) return null;
    const turnedOff = isStretchActive(stretchSettings(clip))
      ? '. Clip stretching turned off: a clip is either remixed or stretched'
      : '';
    const summary = remixSummary(app, session, plan) + turnedOff;
    app.setStatus(`Remixed: ${summary}`);
    announce(`Clip remixed: ${summary}`);
    return plan;
  } catch (error) {
    if (!isCancellation(error)) {
      app.notify(failureText(error, 'The clip could not be remixed.'), { error: true });
    }
    return null;
  }
}

/** Such as "3 segments, 0:40.010 (target 0:40.000)". */
export function remixSummary(
  app: App,
  { sampleRate }: SessionDocument,
  { segments, length, target, fits }: RemixPlan,
): string {
  const parts = pluralize(segments.length, 'segment');
  const [lengthText, targetText] = [length, target].map((frames) => app.formatLength(frames, sampleRate));
  return `${parts}, ${lengthText} (target ${targetText})${fits ? '' : ', the closest this music allows'}`;
}
