export interface DelimitedRow {
  readonly cells: readonly string[];
  /** Where the row ends in the text. */
  readonly end: number;
}

/**
 * The rows of a table saved as text, one by one and without those that are blank. A cell may stand between double
 * quotes, and then holds delimiters, line breaks and doubled quotes.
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
