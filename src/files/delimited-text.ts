/**
 * The rows of a table saved as text, without those that are blank. A cell may stand between double quotes, and then
 * holds delimiters, line breaks and doubled quotes.
 */
export function parseDelimitedText(text: string, delimiter: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quoted = false;
  const endRow = () => {
    row.push(cell);
    if (row.some((field) => field.trim())) rows.push(row);
    row = [];
    cell = '';
  };
  const body = text.replace(/^\uFEFF/, '').replace(/\r\n/g, '\n');
  for (let i = 0; i < body.length; i++) {
    const character = body[i];
    if (quoted) {
      if (character !== '"') cell += character;
      else if (body[i + 1] === '"') cell += body[++i];
      else quoted = false;
    } else if (character === '"' && cell === '') quoted = true;
    else if (character === delimiter) {
      row.push(cell);
      cell = '';
    } else if (character === '\n' || character === '\r') endRow();
    else cell += character;
  }
  if (cell || row.length > 0) endRow();
  return rows;
}
