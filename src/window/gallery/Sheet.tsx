/*
 * Puts the groups of the gallery under each other, each with its heading, and adds one `Tooltips`
 * for the whole page.
 */
import type { ReactNode } from 'react'
import { Tooltips } from '../ui/overlays/Tooltip'
import { Buttons } from './Buttons'
import { Choices } from './Choices'
import { Fields } from './Fields'
import { Floating } from './Floating'
import { Marks } from './Marks'
import { Messages } from './Messages'
import { Pieces } from './Pieces'
import { TryIt } from './TryIt'

/**
 * The key is the heading and the order here is the order on the page. Two groups are written out
 * because their headings differ from their components' names.
 */
const GROUPS: Readonly<Record<string, () => ReactNode>> = {
  Buttons,
  Fields,
  Choices,
  Marks,
  'Menus and tips': Floating,
  Messages,
  Pieces,
  'Try it': TryIt,
}

/** Every control in every state, by group. */
export const Sheet = () => (
  <main className="sheet">
    {Object.entries(GROUPS).map(([title, Group]) => (
      <section key={title} className="sheet-group">
        <h2>{title}</h2>
        <div className="sheet-body">
          <Group />
        </div>
      </section>
    ))}
    <Tooltips />
  </main>
)
