import type { ReactNode } from 'react'
import { createContext, useContext, useState } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import { api } from '../app/state/api'
import { classes } from '../ui/classes'
import { errorText } from '../ui/format'
import { takeLostFocus } from '../ui/overlays/lostFocus'
import { MenuItem } from '../ui/overlays/Menu'
import { MenuButton } from '../ui/buttons/MenuButton'
import { Avatar } from '../agents/Avatar'
import { RenameBox } from './RenameBox'
import type { SidebarParts } from './Sidebar'
import './SidebarRow.css'

export type SidebarRowProps = Pick<SidebarParts, 'project' | 'say'> & {
  readonly agent: AgentInfo
  /** Of the avatar, in pixels. */
  readonly size: number
  readonly current: boolean
  readonly tip?: string | undefined
  /** Its name for screen readers, where its words don't make one. */
  readonly spoken?: string
  readonly tour?: string
  /** Beside the name. */
  readonly tags?: ReactNode
  /** Under the name. */
  readonly line?: string | undefined
  /** At the far end. */
  readonly marks?: ReactNode
  readonly longestName?: number
  /** The entries of its menu, `RenameItem` among them. */
  readonly menu?: ReactNode
  readonly onOpen: () => void
}

const BeginRename = createContext<() => void>(() => {})

/** The entry that turns the row's name into a text box. */
export const RenameItem = () => <MenuItem onClick={useContext(BeginRename)}>Rename</MenuItem>

/** Someone of the team, by name. The row opens their chat; a right click or its button opens their menu. */
export const SidebarRow = (props: SidebarRowProps) => {
  const { agent, project, size, current, line, menu, say } = props
  const [menuOpen, setMenuOpen] = useState(false)
  /** Unset until it is renamed. */
  const [renaming, setRenaming] = useState<boolean>()
  const rename = async (name: string): Promise<void> => {
    setRenaming(false)
    if (!name || name === agent.name) return
    try {
      await api.updateAgent(project.id, agent.id, { name })
    } catch (error) {
      say(`Couldn't rename: ${errorText(error)}`)
    }
  }
  const below = line && <span className="sidebar-row-line clip">{line}</span>
  return (
    <div
      className={classes('sidebar-row', current && 'sidebar-row-current', !line && 'sidebar-row-short')}
      onContextMenu={event => {
        if (!menu || renaming) return
        event.preventDefault()
        setMenuOpen(true)
      }}
    >
      {renaming ? (
        <div className="sidebar-row-open">
          <Avatar agent={agent} size={size} />
          <span className="sidebar-row-words">
            <RenameBox name={agent.name} longest={props.longestName} onDone={name => void rename(name)} />
            {below}
          </span>
        </div>
      ) : (
        <button
          // It takes the place of the name's box.
          ref={renaming === false ? takeLostFocus : undefined}
          type="button"
          className="sidebar-row-open"
          aria-current={current ? 'page' : undefined}
          data-tip={props.tip}
          data-tour={props.tour}
          onClick={props.onOpen}
        >
          <Avatar agent={agent} size={size} />
          <span className="sidebar-row-words" aria-hidden={props.spoken !== undefined || undefined}>
            <span className="sidebar-row-name">
              <span className="clip">{agent.name}</span>
              {props.tags}
            </span>
            {below}
          </span>
          {props.spoken && <span className="spoken">{props.spoken}</span>}
          {props.marks}
        </button>
      )}
      {menu && (
        <MenuButton
          icon="more"
          size="small"
          label={`More for ${agent.name}`}
          tip="More"
          className="sidebar-row-more"
          align="end"
          closeOnLeave
          open={menuOpen}
          onOpenChange={setMenuOpen}
          menu={<BeginRename value={() => setRenaming(true)}>{menu}</BeginRename>}
        />
      )}
    </div>
  )
}
