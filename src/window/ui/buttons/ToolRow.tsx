import type { ReactNode } from 'react'
import { useCallback, useState } from 'react'
import { MenuButton } from './MenuButton'
import './ToolRow.css'

export type RowTool = {
  readonly key: string
  readonly button: ReactNode
  /** What stands for it in the menu. A line between others has nothing there. */
  readonly entry?: ReactNode
}

type ToolRowProps = {
  readonly tools: readonly RowTool[]
  /** What the menu is called. */
  readonly more: string
}

/** Tools in one row, however narrow it is: those without room are in a menu at its end. */
export const ToolRow = ({ tools, more }: ToolRowProps) => {
  const [room, setRoom] = useState(tools.length)
  const watch = useCallback((row: HTMLElement | null) => {
    if (!row) return undefined
    // What has no room wraps into the next line, or is cut off where it is the first.
    const measure = (): void => {
      const all = [...row.children]
      const end = row.getBoundingClientRect()
      const first = all.findIndex(tool => {
        const { top, right } = tool.getBoundingClientRect()
        return top > end.top + 1 || right > end.right + 1
      })
      setRoom(first < 0 ? all.length : first)
    }
    measure()
    const observer = new ResizeObserver(measure)
    for (const element of [row, ...row.children]) observer.observe(element)
    return () => observer.disconnect()
  }, [])

  const entries = tools.slice(room).flatMap(({ entry }) => entry ?? [])
  return (
    <>
      {/* Other tools make another row, whose widths are watched anew. */}
      <div key={tools.map(({ key }) => key).join(' ')} ref={watch} className="tool-row">
        {tools.map(({ key, button }, at) => (
          <span key={key} className={at < room ? undefined : 'tool-row-rest'}>
            {button}
          </span>
        ))}
      </div>
      {entries.length > 0 && <MenuButton icon="more" label={more} tip="More" align="end" menu={entries} />}
    </>
  )
}
