/*
 * A modal that switches the project's folder to an existing branch or to a newly made one. Both
 * ways go through run, which allows one step at a time, records errors and calls onDone once
 * nothing holds the switch up. A held checkout puts the prompt in place of the list, and its
 * answer repeats the pick with a way to keep the edits. Errors from all of these show in the
 * status line at the bottom.
 */
import { useState } from 'react'
import type { RepoState } from '../../../shared/channels/branches'
import { branchLabel, branchNameProblem } from '../../../shared/git/branches'
import { api } from '../../app/state/api'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { DialogPanel, Modal } from '../../ui/overlays/Dialog'
import { errorText } from '../../ui/format'
import { SearchField, TextField } from '../../ui/fields/TextField'
import { StatusLine } from '../StatusLine'
import type { PendingSwitch } from './branchWords'
import { matching, noBranches, pendingSwitch } from './branchWords'
import { DirtyPrompt } from './DirtyPrompt'
import './BranchSwitcher.css'

/* oxlint-disable jsx-a11y/prefer-tag-over-role -- each entry of the list is a button of its own */

type BranchSwitcherProps = {
  readonly projectId: string
  readonly repo: RepoState
  readonly onClose: () => void
  /** The folder is on another branch. */
  readonly onDone: () => void
}

/** Switches the project's folder to another branch, or to a new one. */
export const BranchSwitcher = ({ projectId, repo, onClose, onDone }: BranchSwitcherProps) => {
  const view = useView()
  const [query, setQuery] = useState('')
  // Undefined shows the New branch button; any string, even an empty one, shows the form instead.
  const [newName, setNewName] = useState<string>()
  const [pending, setPending] = useState<PendingSwitch>()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string>()

  /** Runs a step that ends on another branch, unless it gives what holds it up. */
  const run = async (step: () => Promise<PendingSwitch | undefined>): Promise<void> => {
    // The branch buttons are disabled while a step runs, but the fields still take Enter, which
    // ends here.
    if (busy) return
    setBusy(true)
    setError(undefined)
    try {
      const held = await step()
      // Also clears an earlier prompt when held is undefined, as after an answer that let the
      // switch through.
      setPending(held)
      if (!held) onDone()
    } catch (failure) {
      // A step that throws doesn't touch the pending switch, so a prompt stays up with the error
      // below it.
      setError(errorText(failure))
    }
    setBusy(false)
  }
  const pick = (name: string, keep?: 'commit' | 'stash'): void => {
    // The current branch needs no checkout and only closes the dialog, without onDone. With keep
    // set, the pick is an answer to the prompt and always runs.
    if (name === repo.current && !keep) onClose()
    else void run(async () => pendingSwitch(name, await api.checkoutBranch(projectId, name, keep)))
  }
  const create = (name: string): void => {
    // A name with a problem is reported at once, and no step is started.
    const problem = branchNameProblem(name)
    if (problem) setError(problem)
    else
      void run(async () => {
        await api.createBranch(projectId, name.trim())
        // Creating a branch has no prompt to wait for. Undefined tells run that nothing is held
        // up, so it goes on to onDone.
        return undefined
      })
  }

  const shown = matching(repo.branches, query)
  // Lets branchLabel tell the work and base branches from the others.
  const roles = { work: repo.work?.branch, base: repo.base }
  return (
    <Modal label="Switch branch" width={440} onClose={onClose}>
      <DialogPanel title={`Switch branch · ${repo.repo}`} onClose={onClose}>
        {pending ? (
          <DirtyPrompt
            pending={pending}
            current={repo.current}
            busy={busy}
            onCancel={() => {
              setPending(undefined)
              // An error from a failed answer belongs to the prompt and would make no sense above
              // the list.
              setError(undefined)
            }}
            onKeep={keep => pick(pending.branch, keep)}
          />
        ) : (
          <>
            <SearchField
              aria-label="Find a branch"
              placeholder="Find a branch"
              data-autofocus
              spellCheck={false}
              value={query}
              onChange={setQuery}
              onKeyDown={press => {
                // A full name wins over the order of the list. If "main-old" comes before "main",
                // typing "main" still picks "main"; typing "mai" picks the first match.
                const found = shown.find(({ name }) => name === query.trim()) ?? shown[0]
                // With an empty query the whole list is shown, and Enter must not switch to
                // whatever happens to be first. Enter during text composition is left alone too.
                if (press.key !== 'Enter' || press.nativeEvent.isComposing || !query.trim() || !found) return
                press.preventDefault()
                pick(found.name)
              }}
            />
            <div role="listbox" aria-label="Branches" className="switcher-list">
              {shown.map(({ name, remote, current }) => (
                <button
                  key={name}
                  type="button"
                  role="option"
                  aria-selected={current}
                  disabled={busy}
                  data-tip={name}
                  onClick={() => pick(name)}
                >
                  <span className="clip">{branchLabel(view, name, roles)}</span>
                  {remote && <Chip small>remote</Chip>}
                  {current && <Chip small>current</Chip>}
                </button>
              ))}
              {!shown.length && <p>{noBranches(query)}</p>}
            </div>
            {newName === undefined ? (
              <Button icon="plus" onClick={() => setNewName('')}>
                New branch…
              </Button>
            ) : (
              <form
                className="switcher-new"
                onSubmit={event => {
                  // Keeps the browser from submitting the form and reloading the page when Enter
                  // is pressed in the field.
                  event.preventDefault()
                  create(newName)
                }}
              >
                <TextField
                  aria-label="New branch name"
                  placeholder="feature/my-change"
                  // oxlint-disable-next-line jsx-a11y/no-autofocus -- the press that shows it asked for it
                  autoFocus
                  spellCheck={false}
                  value={newName}
                  onChange={name => {
                    setNewName(name)
                    // The message was about the name as it stood before this edit.
                    setError(undefined)
                  }}
                />
                <Button disabled={busy || !newName.trim()} onClick={() => create(newName)}>
                  Create
                </Button>
              </form>
            )}
          </>
        )}
        <StatusLine busy={undefined} note={error === undefined ? undefined : { text: error, failed: true }} />
      </DialogPanel>
    </Modal>
  )
}
