import type { ReactNode } from 'react'
import { MODE_LABELS } from '../../../shared/permissions/modeLabels'
import type { LibraryAgent } from '../../../shared/server/teamServer'
import { Avatar } from '../../agents/Avatar'
import { visibleText } from '../../markdown/visibleText'
import { Chip } from '../../ui/signs/Chip'
import { isLooser } from './looseness'
import './library.css'

type LibraryRowProps = {
  readonly agent: LibraryAgent
  /** Of the avatar, in pixels. */
  readonly size: number
  /** Who shared it, and what else is worth a line. */
  readonly line?: string
  /** What can be done with it. */
  readonly children: ReactNode
}

/** An agent that the team shares, with what it may do unasked: it will run on this person's computer. */
export const LibraryRow = ({ agent, size, line, children }: LibraryRowProps) => {
  const role = visibleText(agent.role) || 'No role set'
  const mode = MODE_LABELS.find(({ value }) => value === agent.permissionMode)
  return (
    <li className="library-row">
      <Avatar agent={agent} size={size} />
      <div className="library-who">
        <div className="library-name">
          <span className="clip">{visibleText(agent.name)}</span>
          {mode && (
            <Chip
              small
              tone={isLooser(undefined, mode.value) ? 'warn' : undefined}
              data-tip={mode.description}
            >
              {mode.label}
            </Chip>
          )}
        </div>
        <p className="clip muted" data-tip={role}>
          {role}
        </p>
        {line && <p className="clip muted small">{visibleText(line)}</p>}
      </div>
      {children}
    </li>
  )
}
