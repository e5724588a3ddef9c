/*
 * Shows the current branch of the project's folder as a small button. Where the view shows
 * branches, a press opens the picker; elsewhere it goes straight to the overview. The repo state
 * comes from useRepoState and is handed on to the picker.
 */
import { useRef, useState } from 'react'
import { atFirstUse } from '../../app/atFirstUse'
import { useShows, useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { useRepoState } from '../useRepoState'
import { branchBadge } from './branchWords'
import './BranchBadge.css'

/**
 * The import runs inside a function, so the picker's module isn't loaded along with the badge.
 */
const BranchPicker = atFirstUse(async () => (await import('./BranchPicker')).BranchPicker)

type BranchBadgeProps = {
  readonly projectId: string
  /** Opens the overview, which has all else that can be done with branches. */
  readonly onOpen: () => void
}

/** The branch that the project's folder is on, and the way to another. */
export const BranchBadge = (props: BranchBadgeProps) => <Badge key={props.projectId} {...props} />

/**
 * Mounted anew for each project through its key, so an open picker doesn't carry over to the next
 * project.
 */
const Badge = ({ projectId, onOpen }: BranchBadgeProps) => {
  const view = useView()
  const switches = useShows('branches')
  const { state, refresh } = useRepoState(projectId)
  const [open, setOpen] = useState(false)
  const ref = useRef<HTMLButtonElement>(null)
  // Nothing is drawn before the state is there, nor for a folder without git.
  if (!state?.git) return null
  const { current, work, base, leftEdits } = state
  const name = branchBadge(view, current, work?.branch, base, work?.ahead ?? 0)
  // Whoever comes back may have the overview closed, which puts them back.
  const text = leftEdits ? `${name} · edits left here` : name
  const shared = { kind: 'quiet', size: 'small', icon: 'branch', className: 'branch-badge' } as const
  if (!switches)
    return (
      <Button {...shared} tip={`${text}. Open Overview to switch branch or promote.`} onClick={onOpen}>
        <span className="clip">{text}</span>
      </Button>
    )
  const toggle = (): void => {
    // Asks for fresh state only on opening. The picker doesn't wait for it and starts with the
    // branches already known.
    if (!open) void refresh()
    setOpen(!open)
  }
  const close = (): void => setOpen(false)
  return (
    <>
      <Button
        {...shared}
        ref={ref}
        tip={`${text}. Switch branch.`}
        aria-pressed={open}
        aria-haspopup="listbox"
        aria-expanded={open}
        onClick={toggle}
      >
        <span className="clip">{text}</span>
      </Button>
      {open && (
        <BranchPicker
          anchor={ref}
          projectId={projectId}
          repo={state}
          onClose={close}
          onOverview={() => {
            // The picker closes first, so it doesn't stay open over the overview.
            close()
            onOpen()
          }}
        />
      )}
    </>
  )
}
