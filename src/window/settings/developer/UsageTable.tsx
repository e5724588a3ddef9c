/*
 * Draws a table from column heads and rows of ready-made cells, or a single sentence when there
 * are no rows. Cells meet their columns by position alone, so each row has to keep the order of
 * the columns.
 */
import type { ReactNode } from 'react'
import './UsageTable.css'

type Column = string | { readonly label: string; readonly tip: string }

type UsageTableProps = {
  readonly columns: readonly Column[]
  /** So many of the first columns hold words, the others figures. */
  readonly words?: number
  readonly rows: readonly (readonly ReactNode[])[]
  /** Stands in place of a table without rows. */
  readonly none: string
}

export const UsageTable = ({ columns, words = 1, rows, none }: UsageTableProps) => {
  if (!rows.length) return <p className="muted">{none}</p>
  // Both forms of a column become one shape. A plain string gets no tip, and React then leaves the
  // attribute out. Labels also serve as keys, so no two may be alike.
  const heads = columns.map(column =>
    typeof column === 'string' ? { label: column, tip: undefined } : column,
  )
  // With words at 4, columns 0 to 3 stay plain and those from 4 on get the class, heads and cells
  // alike.
  const look = (column: number): string | undefined => (column < words ? undefined : 'usage-figure')
  return (
    <div className="usage-table">
      <table className="num">
        <thead>
          <tr>
            {heads.map(({ label, tip }, column) => (
              <th key={label} scope="col" className={look(column)} data-tip={tip}>
                {label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, row) => (
            <tr key={row}>
              {cells.map((cell, column) => (
                <td key={column} className={look(column)}>
                  {cell}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
