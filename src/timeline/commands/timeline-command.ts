import { commandsOn } from '../../core/document-command';
import { TimelineDocument, type TimelineState } from '../../core/documents/timeline-document';

/** A command on the active document, if that is a timeline document. Otherwise it is disabled. */
export const timelineCommand = commandsOn<TimelineDocument<TimelineState>>(({ active }) =>
  active instanceof TimelineDocument ? active : null,
);
