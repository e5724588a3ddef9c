/** One line of a CSV file, as spreadsheets read it. */

type Cell = string | number | null | undefined

/** The line for cells that are named by their columns; it has no line end. */
export const csvRow = <Column extends string>(
  columns: readonly Column[],
  cells: Readonly<Partial<Record<Column, Cell>>>,
): string => columns.map(column => cellText(cells[column])).join()

const cellText = (cell: Cell) => {
  const text = typeof cell === 'number' ? String(Number(cell.toFixed(6))) : asText(cell ?? '')
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** Words that anyone may have written, so that no spreadsheet runs them as a formula. */
const asText = (words: string): string => words.replace(/^[=+\-@\t\r]/, "'$&")
