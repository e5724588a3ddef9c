/*
 * A popover that filters the branches and switches the folder to the one chosen by mouse or
 * keyboard. Focus stays in the search field while an index marks the active row, and both Enter
 * and a click end in pick. If the checkout is held up, the prompt replaces the list, and its
 * answer goes through pick again with a way to keep the edits. A switch that goes through is
 * announced with repoChanged and closes the popover.
 */
import type { KeyboardEvent, RefObject } from 'react'
import { useId, useRef, useState } from 'react'
import type { Branch, RepoState } from '../../../shared/channels/branches'
import { api } from '../../app/state/api'
import { bringIntoView } from '../../ui/bringIntoView'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { useEscape } from '../../ui/overlays/escape'
import { errorText } from '../../ui/format'
import { Icon } from '../../ui/signs/Icon'
import { Popover } from '../../ui/overlays/Popover'
import { SearchField } from '../../ui/fields/TextField'
import { repoChanged } from '../useRepoState'
import type { PendingSwitch } from './branchWords'
import { noBranches, pendingSwitch, pickerList, syncText } from './branchWords'
import { DirtyPrompt } from './DirtyPrompt'
import './BranchPicker.css'

/* oxlint-disable jsx-a11y/prefer-tag-over-role -- the browser's own lists can't hold headings, nor follow a field */

type BranchPickerProps = {
  readonly anchor: RefObject<HTMLElement | null>
  readonly projectId: string
  readonly repo: RepoState
  readonly onClose: () => void
  readonly onOverview: () => void
}

/** Switches the project's folder to another branch, by the keyboard alone if one likes. */
export const BranchPicker = ({ anchor, projectId, repo, onClose, onOverview }: BranchPickerProps) => {
  const id = useId()
  const [query, setQuery] = useState('')
  const [active, setActive] = useState(0)
  const [switching, setSwitching] = useState<string>()
  const [error, setError] = useState<string>()
  const [pending, setPending] = useState<PendingSwitch>()
  // A ref, because state set by one press is only seen after the next render; two quick presses
  // could otherwise both start a checkout.
  const isRunning = useRef(false)
  // While the prompt is up, Escape takes back the prompt and returns to the list.
  useEscape(() => setPending(undefined), pending !== undefined)

  const { local, remote } = pickerList(repo.branches, query)
  // One index runs through both groups, local first. With three local branches, the first remote
  // one is at 3.
  const rows = [...local, ...remote]
  // The list can shrink under the index when the branches change: an active of 5 with three rows
  // gives 2. Without rows it is -1, so code that uses it has to check for an empty list.
  const at = Math.min(active, rows.length - 1)

  const pick = async (name: string, keep?: 'commit' | 'stash'): Promise<void> => {
    if (isRunning.current) return
    // Picking the current branch has nothing to switch, so it just closes. An answer from the
    // prompt carries keep and goes on to the checkout.
    if (name === repo.current && !keep) return onClose()
    isRunning.current = true
    setSwitching(name)
    setError(undefined)
    try {
      // Undefined means that the switch went through. Otherwise held names what the prompt has to
      // ask about, and the popover stays open.
      const held = pendingSwitch(name, await api.checkoutBranch(projectId, name, keep))
      setPending(held)
      if (!held) {
        repoChanged()
        onClose()
      }
    } catch (failure) {
      // The pending switch is left as it was, so a failed answer shows its error under the prompt
      // and can be tried again.
      setError(errorText(failure))
    }
    // Reached after success and failure alike. Without it, one failed checkout would block every
    // later pick.
    isRunning.current = false
    setSwitching(undefined)
  }

  const pressKey = (press: KeyboardEvent): void => {
    // The prompt has its own controls, so the list's keys rest while it shows. An Enter that only
    // confirms composed text, as in Japanese input, must not switch branches.
    if (pending || press.nativeEvent.isComposing || !rows.length) return
    // Enter on a focused button, such as Open Overview, has to press that button and not pick the
    // active row.
    const onButton = press.target instanceof HTMLButtonElement
    const branch = rows[at]
    // The index wraps at both ends. With five rows, down from 4 gives 5 % 5 = 0, and up from 0
    // gives 4 % 5 = 4. The length is added because % keeps a negative sign in JavaScript.
    if (press.key === 'ArrowDown') setActive((at + 1) % rows.length)
    else if (press.key === 'ArrowUp') setActive((at - 1 + rows.length) % rows.length)
    else if (press.key === 'Enter' && branch && !onButton) void pick(branch.name)
    else return
    // Reached only for keys handled above. It keeps the arrows from moving the caret in the field,
    // while other keys still type.
    press.preventDefault()
  }
  // The place counts through both groups, not within one. The element id built from it has to
  // match the field's aria-activedescendant, or screen readers lose the active row.
  const row = (branch: Branch, place: number) => (
    <BranchRow
      key={branch.name}
      id={`${id}${place}`}
      branch={branch}
      isWork={!branch.remote && branch.name === repo.work?.branch}
      isActive={place === at}
      isSwitching={branch.name === switching}
      onPoint={() => place === at || setActive(place)}
      onPick={() => void pick(branch.name)}
    />
  )
  return (
    <Popover
      anchor={anchor}
      align="end"
      role="dialog"
      aria-label="Branches"
      className="branch-picker"
      onClose={onClose}
      onKeyDown={pressKey}
    >
      {pending ? (
        <DirtyPrompt
          pending={pending}
          current={repo.current}
          busy={switching !== undefined}
          onCancel={() => {
            setPending(undefined)
            setError(undefined)
          }}
          onKeep={keep => void pick(pending.branch, keep)}
        />
      ) : (
        <>
          <SearchField
            className="branch-filter"
            role="combobox"
            aria-label="Find a branch"
            aria-expanded
            aria-controls={id}
            aria-activedescendant={rows.length ? `${id}${at}` : undefined}
            placeholder="Find a branch"
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- it is what the picker is opened for
            autoFocus
            data-autofocus
            spellCheck={false}
            value={query}
            onChange={next => {
              setQuery(next)
              // A new filter gives other rows, so the first match becomes the one that Enter
              // picks.
              setActive(0)
            }}
          />
          <div
            id={id}
            role="listbox"
            aria-label="Branches"
            aria-busy={switching !== undefined}
            className="branch-list"
          >
            {local.map(row)}
            {remote.length > 0 && <h3>Remote</h3>}
            {remote.map((branch, place) => row(branch, local.length + place))}
            {!rows.length && <p>{noBranches(query.trim())}</p>}
          </div>
        </>
      )}
      {error !== undefined && (
        <p className="branch-error" role="alert">
          {error}
        </p>
      )}
      <footer className="branch-foot">
        ↑↓ to move · Enter to switch
        <Button kind="link" tip="Promote, new branches and the rest" onClick={onOverview}>
          Open Overview
        </Button>
      </footer>
    </Popover>
  )
}

type BranchRowProps = {
  readonly id: string
  readonly branch: Branch
  readonly isWork: boolean
  readonly isActive: boolean
  readonly isSwitching: boolean
  readonly onPoint: () => void
  readonly onPick: () => void
}

/**
 * The ref goes from undefined to bringIntoView when the row becomes active, so React calls it with
 * the element just then and arrow keys can't leave the active row out of sight. Preventing the
 * default on mouse down keeps the focus in the search field, which handles the keys.
 */
const BranchRow = ({ id, branch, isWork, isActive, isSwitching, onPoint, onPick }: BranchRowProps) => {
  const { name, current, upstream } = branch
  const sync = syncText(branch)
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the field has the keys
    <div
      id={id}
      ref={isActive ? bringIntoView : undefined}
      role="option"
      aria-selected={isActive}
      aria-label={`${name}${current ? ' (current)' : ''}${isWork ? ' (work)' : ''}`}
      className={classes('branch-row', current && 'branch-row-current')}
      data-tip={upstream ? `${name} · tracks ${upstream}` : name}
      onMouseMove={onPoint}
      onMouseDown={press => press.preventDefault()}
      onClick={onPick}
    >
      <span>{current && <Icon name="check" size={14} />}</span>
      <span className="clip">{name}</span>
      {isWork && <Chip small>work</Chip>}
      {isSwitching ? (
        <span className="muted small">Switching…</span>
      ) : (
        sync && (
          <span className="muted small num" data-tip={upstream && `Against ${upstream}`}>
            {sync}
          </span>
        )
      )}
    </div>
  )
}
