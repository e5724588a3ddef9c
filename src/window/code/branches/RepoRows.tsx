import { useState } from 'react'
import type { Branch, RepoState } from '../../../shared/channels/branches'
import { branchLabel } from '../../../shared/git/branches'
import { api } from '../../app/state/api'
import { atFirstUse } from '../../app/atFirstUse'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Icon } from '../../ui/signs/Icon'
import { RowToCome } from '../panes/Row'
import { StatusLine } from '../StatusLine'
import { repoChanged, useRepoState } from '../useRepoState'
import { DETACHED, syncText } from './branchWords'
import { LeftEdits } from './LeftEdits'
import { RepoDeed } from './RepoDeed'
import './RepoRows.css'

const BranchSwitcher = atFirstUse(async () => (await import('./BranchSwitcher')).BranchSwitcher)
const PromoteDialog = atFirstUse(async () => (await import('./PromoteDialog')).PromoteDialog)

/** The project's repository among what else makes up its surroundings. */
export const RepoRows = ({ projectId }: { readonly projectId: string }) => {
  const { state, error, refresh } = useRepoState(projectId)
  const [omitted, setOmitted] = useState<string>()
  if (!state)
    return error === undefined ? (
      <>
        <RowToCome />
        <RowToCome />
      </>
    ) : (
      <p className="repo-error" role="alert">
        {`Couldn't read the repo: ${error} `}
        <Button kind="link" onClick={() => void refresh()}>
          Retry
        </Button>
      </p>
    )
  if (!state.git)
    return (
      <RepoDeed
        icon="branch"
        words="Not a git repo"
        deed="Turn on version control"
        doing="Turning on…"
        onDo={async () => setOmitted(await api.turnOnGit(projectId))}
      />
    )
  return (
    <>
      <Repository projectId={projectId} repo={state} />
      <StatusLine busy={undefined} note={omitted === undefined ? undefined : { text: omitted }} />
    </>
  )
}

const Repository = ({ projectId, repo }: { readonly projectId: string; readonly repo: RepoState }) => {
  const view = useView()
  const [open, setOpen] = useState<'switcher' | 'promote'>()
  const { current, base, work, branches, remoteUrl } = repo
  const label = (branch: string): string => branchLabel(view, branch, { work: work?.branch, base })
  const branch = branches.find(each => each.current)
  const sync = branch && syncText(branch)
  const landsOn = branches.find(({ name, remote }) => !remote && name === work?.branch)
  const close = (): void => setOpen(undefined)
  const end = (): void => {
    close()
    repoChanged()
  }
  return (
    <>
      <div className="pane-row" data-tip={remoteUrl ?? 'No remote'}>
        <Icon name="project" />
        <span className="clip">{repo.repo}</span>
        {!remoteUrl && <span className="muted small">Local only</span>}
      </div>
      <div className="pane-row">
        <Icon name="branch" />
        <span className="clip" data-tip={current ?? DETACHED}>
          {current ? label(current) : DETACHED}
        </span>
        {sync && (
          <span className="muted small num" data-tip={branch.upstream && `Against ${branch.upstream}`}>
            {sync}
          </span>
        )}
        <Button kind="link" onClick={() => setOpen('switcher')}>
          Switch branch
        </Button>
      </div>
      <LeftEdits {...{ projectId, repo }} />
      {work && base && work.branch !== base && (
        <div
          className="pane-row"
          data-tip={`Agents' work lands on ${work.branch}; Promote brings it to ${base}.`}
        >
          <Icon name="branch" />
          <span className="clip">
            {[label(work.branch), standing(work, label(base)), unjoined(landsOn)].filter(Boolean).join(' · ')}
          </span>
          {work.exists && work.ahead > 0 && (
            <Button kind="link" onClick={() => setOpen('promote')}>
              {`Promote to ${base}`}
            </Button>
          )}
        </div>
      )}
      {open === 'switcher' && <BranchSwitcher {...{ projectId, repo }} onClose={close} onDone={end} />}
      {open === 'promote' && <PromoteDialog projectId={projectId} onClose={close} onDone={end} />}
    </>
  )
}

const standing = ({ exists, ahead, behind }: NonNullable<RepoState['work']>, base: string): string => {
  if (!exists) return 'made on the first card'
  if (!ahead) return behind > 0 ? `${behind} behind ${base}` : `up to date with ${base}`
  return `${ahead} ahead of ${base}${behind > 0 ? `, ${behind} behind` : ''}`
}

/** What others have pushed that the branch lacks: it came only now, or couldn't be taken in. */
const unjoined = ({ behind, upstream }: Partial<Branch> = {}): string | undefined =>
  behind && upstream ? `${upstream} has ${behind} more` : undefined
