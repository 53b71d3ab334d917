import { commandFactoryFor } from '../../core/document-command';
import { TimelineDocument, type TimelineState } from '../../core/documents/timeline-document';

/** A command on the active document, if that is a timeline document. Otherwise it is disabled. */
export const timelineCommand = commandFactoryFor<TimelineDocument<TimelineState>>(({ active }) =>
  active instanceof TimelineDocument ? active : null,
);
