/*
 * Reads where the checked-out branch stands, keeps that fresh, and picks the form that fits: a
 * hint on setup, a field for a new branch, a button to create a pull request, or the pull request
 * itself. The steps the forms start go through one run, so they share a busy flag and a status
 * line. Each note carries the branches it belongs to and is hidden while another is checked out.
 * The create dialog sits beside the card and works on the branch info from when it was opened, not
 * on the latest reading.
 */
import type { ReactNode } from 'react'
import { useState } from 'react'
import { plural } from '../../../shared/basics/words'
import type { BranchInfo } from '../../../shared/channels/branches'
import type { NewPr } from '../../../shared/channels/github'
import { api } from '../../app/state/api'
import { useAppEvent } from '../../app/appEvents'
import { atFirstUse } from '../../app/atFirstUse'
import { useLive } from '../../app/state/useLive'
import { Button } from '../../ui/buttons/Button'
import { TextField } from '../../ui/fields/TextField'
import type { ReviewSource } from '../review/useReviewFiles'
import { repoChanged } from '../useRepoState'
import { StatusLine } from '../StatusLine'
import { useDeed } from '../useDeed'
import { PullRequest } from './PullRequest'
import type { CardProps, Run } from './standing'
import { standingOf } from './standing'
import './PullRequestCard.css'

/**
 * Loaded through a dynamic import, so the dialog's code doesn't have to come with the card's.
 */
const CreatePrDialog = atFirstUse(async () => (await import('./CreatePrDialog')).CreatePrDialog)

type PullRequestCardProps = {
  readonly projectId: string
  readonly onReview: (source: ReviewSource) => void
  /** It is read again whenever this changes. */
  readonly renewal: number
}

const READ_EVERY_MS = 30_000

/** Follows the checked-out branch's way into its base: from its first commit to the merge. */
export const PullRequestCard = ({ projectId, onReview, renewal }: PullRequestCardProps) => {
  const { value, error, refresh } = useLive(standingOf, projectId, { everyMs: READ_EVERY_MS, renewal })
  const { running, note, run: runStep } = useDeed(`pull request ${projectId}`)
  const [creating, setCreating] = useState<BranchInfo>()
  useAppEvent('app:repo-changed', () => void refresh())
  const current = value?.info.current
  // By default the note belongs to the branch current when the step was started. A step that
  // leaves another branch checked out has to pass its own list, or its note is hidden right after
  // the switch.
  const run: Run = (label, step, done, on = [current]) =>
    runStep(label, async () => {
      try {
        const answer = await step()
        return { text: typeof done === 'string' ? done : done(answer), on }
      } finally {
        // Runs after a failure too, since a step that failed halfway may already have changed the
        // repository.
        repoChanged()
      }
    })
  // One request serves two listeners: the card's status line and the dialog that awaits this
  // function. Calling createPr for each would open the pull request twice.
  const create = async (pr: NewPr): Promise<void> => {
    const opened = api.createPr(projectId, pr).finally(repoChanged)
    // The card says how it went too, since the dialog may be closed by then.
    void runStep('Opening the pull request…', async () => ({ text: `Opened ${await opened}`, on: [pr.head] }))
    // A failure is thrown from here to the dialog, and the line below is skipped, so the dialog
    // stays open with its text.
    await opened
    setCreating(undefined)
  }
  if (!value)
    return error === undefined ? null : (
      <div className="pr-card">
        <p className="pr-failed" role="alert">
          {`Couldn't check the branch: ${error} `}
          <Button kind="link" onClick={() => void refresh()}>
            Retry
          </Button>
        </p>
      </div>
    )
  const card = {
    ...value,
    projectId,
    onReview,
    isBusy: running !== undefined,
    run,
    onCreate: () => setCreating(value.info),
  }
  // A note without a branch list is shown on any branch. One for "feature" is held back while
  // "main" is checked out.
  return (
    <>
      <Card
        {...card}
        status={<StatusLine busy={running} note={note?.on?.includes(current) === false ? undefined : note} />}
      />
      {/* It holds what the person wrote, so it stays when an agent or a terminal switches the branch. */}
      {creating && (
        <CreatePrDialog
          projectId={projectId}
          info={creating}
          onClose={() => setCreating(undefined)}
          onCreate={create}
        />
      )}
    </>
  )
}

/**
 * The order matters: without a remote or a sign-in the later forms couldn't do their work. A
 * detached HEAD has no current branch and gets the same form as the base.
 */
const Card = ({ status, ...card }: CardProps & { readonly status: ReactNode }) => {
  const { info, pr } = card
  const { current, base } = info
  if (!info.hasRemote) return <p className="pr-card">Add a GitHub remote to open pull requests.</p>
  if (!info.ghReady)
    return (
      <p className="pr-card">
        <span>
          To open pull requests from here, sign in to the GitHub CLI: run <code>gh auth login</code> in a
          terminal.
        </span>
      </p>
    )
  return (
    <section className="pr-card" aria-label="Pull request">
      {!current || current === base ? (
        <StartBranch {...card} />
      ) : pr ? (
        <PullRequest {...card} pr={pr} />
      ) : (
        <NoPullRequest {...card} />
      )}
      {status}
    </section>
  )
}

const StartBranch = ({ projectId, info: { current }, isBusy, run }: CardProps) => {
  const [typed, setTyped] = useState('')
  // Each run of whitespace becomes one hyphen: " fix  login page " gives "fix-login-page". Other
  // characters go through as typed.
  const name = typed.trim().replaceAll(/\s+/g, '-')
  const create = async (): Promise<void> => {
    if (!name || isBusy) return
    // The new branch is the one checked out afterwards, so the note is tied to it and not to the
    // one left behind.
    await run('Creating branch…', () => api.createBranch(projectId, name), `Switched to ${name}.`, [name])
    setTyped('')
  }
  return (
    <>
      <p>
        On <code>{current ?? 'a detached HEAD'}</code>. Start a branch to open a pull request; your
        uncommitted work comes with it.
      </p>
      <form
        className="pr-start"
        onSubmit={event => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          void create()
        }}
      >
        <TextField
          aria-label="New branch name"
          placeholder="new-branch-name"
          spellCheck={false}
          value={typed}
          onChange={setTyped}
        />
        <Button type="submit" disabled={!name || isBusy}>
          Create branch
        </Button>
      </form>
    </>
  )
}

/**
 * Zero commits ahead can also mean that the diff against the base couldn't be read, since
 * standingOf turns that failure into 0. Both buttons are disabled then.
 */
const NoPullRequest = ({ info: { current, base }, ahead, isBusy, onReview, onCreate }: CardProps) => (
  <div className="pr-line">
    <code className="clip">{current}</code>
    <span className="clip">{`→ ${base}`}</span>
    <span className="num">{plural(ahead, 'commit')}</span>
    <span className="push" />
    <Button kind="quiet" disabled={!ahead} onClick={() => onReview({ kind: 'branch', base })}>
      Review diff
    </Button>
    <Button
      kind="soft"
      disabled={!ahead || isBusy}
      tip={ahead ? undefined : 'Commit something on this branch first'}
      onClick={onCreate}
    >
      Create pull request
    </Button>
  </div>
)
