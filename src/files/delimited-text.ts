export interface DelimitedRow {
  readonly cells: readonly string[];
  /** The index in the text at which the row ends. */
  readonly end: number;
}

/**
 * Parses delimiter-separated text (CSV, TSV) lazily. Skips blank rows. A quoted cell may contain delimiters, line
 * breaks and doubled quotes.
 */
export function* readDelimitedText(text: string, delimiter: string): Generator<DelimitedRow> {
  let cells: string[] = [];
  let cell = '';
  let quoted = false;
  const hasText = () => cells.some((each) => each.trim());
  for (let i = text.startsWith('\uFEFF') ? 1 : 0; i < text.length; i++) {
    const character = text[i];
    if (quoted) {
      if (character === '\r' && text[i + 1] === '\n') continue;
      if (character !== '"') cell += character;
      else if (text[i + 1] === '"') cell += text[++i];
      else quoted = false;
    } else if (character === '"' && cell === '') {
      quoted = true;
    } else if (character === delimiter) {
      cells.push(cell);
      cell = '';
    } else if (character === '\n' || character === '\r') {
      cells.push(cell);
      if (hasText()) yield { cells, end: i };
      cells = [];
      cell = '';
    } else {
      cell += character;
    }
  }
  cells.push(cell);
  if (hasText()) yield { cells, end: text.length };
}
