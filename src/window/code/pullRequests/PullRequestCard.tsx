import type { ReactNode } from 'react'
import { useState } from 'react'
import { plural } from '../../../shared/basics/words'
import type { BranchInfo } from '../../../shared/channels/branches'
import type { CurrentPr, MergeMethod, NewPr } from '../../../shared/channels/github'
import { api } from '../../app/state/api'
import { useAppEvent } from '../../app/appEvents'
import { atFirstUse } from '../../app/atFirstUse'
import { useLive } from '../../app/state/useLive'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import type { Tone } from '../../ui/signs/Chip'
import { Chip } from '../../ui/signs/Chip'
import { Icon } from '../../ui/signs/Icon'
import { MenuItem } from '../../ui/overlays/Menu'
import { Section } from '../../ui/Section'
import { SplitButton } from '../../ui/buttons/SplitButton'
import { TextField } from '../../ui/fields/TextField'
import { WebLink } from '../../ui/WebLink'
import { LineCounts } from '../changes/FileMarks'
import type { ReviewSource } from '../review/useReviewFiles'
import { repoChanged } from '../useRepoState'
import { PrFeedbackPanel } from './PrFeedbackPanel'
import { StatusLine } from '../StatusLine'
import { useDeed } from '../useDeed'
import './PullRequestCard.css'

const CreatePrDialog = atFirstUse(async () => (await import('./CreatePrDialog')).CreatePrDialog)

type PullRequestCardProps = {
  readonly projectId: string
  readonly onReview: (source: ReviewSource) => void
  /** It is read again whenever this changes. */
  readonly renewal: number
}

/** Where the checked-out branch stands with GitHub. */
type Standing = {
  readonly info: BranchInfo
  readonly pr: CurrentPr | null
  /** How many commits its base lacks. */
  readonly ahead: number
}

const READ_EVERY_MS = 30_000

const standingOf = async (projectId: string): Promise<Standing> => {
  const info = await api.branchInfo(projectId)
  const { current, base, ghReady } = info
  if (!current || !base || current === base) return { info, pr: null, ahead: 0 }
  // What can't be read counts as not there: the rest of the card is worth having.
  const [pr, diff] = await Promise.all([
    ghReady ? api.currentPr(projectId).catch(() => null) : null,
    api.branchDiff(projectId, base).catch(() => null),
  ])
  return { info, pr, ahead: diff?.commits.length ?? 0 }
}

/** `on` has the branches that one may be on afterwards, if that isn't the one from before. */
type Run = (
  label: string,
  step: () => Promise<unknown>,
  done: string,
  on?: readonly (string | undefined)[],
) => Promise<void>

/** What the forms of the card share. */
type CardProps = Standing &
  Pick<PullRequestCardProps, 'projectId' | 'onReview'> & {
    readonly isBusy: boolean
    readonly run: Run
    /** Opens the dialog that opens a pull request. */
    readonly onCreate: () => void
  }

/** Follows the checked-out branch's way into its base: from its first commit to the merge. */
export const PullRequestCard = ({ projectId, onReview, renewal }: PullRequestCardProps) => {
  const { value, error, refresh } = useLive(standingOf, projectId, { everyMs: READ_EVERY_MS, renewal })
  const { running, note, run: runStep } = useDeed(`pull request ${projectId}`)
  const [creating, setCreating] = useState<BranchInfo>()
  useAppEvent('app:repo-changed', () => void refresh())
  const current = value?.info.current
  const run: Run = (label, step, done, on = [current]) =>
    runStep(label, async () => {
      try {
        await step()
        return { text: done, on }
      } finally {
        repoChanged()
      }
    })
  const create = async (pr: NewPr): Promise<void> => {
    const opened = api.createPr(projectId, pr).finally(repoChanged)
    // The card says how it went too, since the dialog may be closed by then.
    void runStep('Opening the pull request…', async () => ({ text: `Opened ${await opened}`, on: [pr.head] }))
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
  const name = typed.trim().replaceAll(/\s+/g, '-')
  const create = async (): Promise<void> => {
    if (!name || isBusy) return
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

const STATES: Readonly<Record<'merged' | 'closed' | 'draft' | 'open', { label: string; tone?: Tone }>> = {
  merged: { label: 'Merged', tone: 'merged' },
  closed: { label: 'Closed', tone: 'danger' },
  draft: { label: 'Draft' },
  open: { label: 'Open', tone: 'ok' },
}

const stateOf = ({ state, isDraft }: CurrentPr): keyof typeof STATES => {
  if (state === 'MERGED') return 'merged'
  if (state === 'CLOSED') return 'closed'
  return isDraft ? 'draft' : 'open'
}

const PullRequest = ({ projectId, pr, isBusy, run, onReview }: CardProps & { readonly pr: CurrentPr }) => {
  const { number, title, url, base, head, checks, reviewDecision } = pr
  const state = stateOf(pr)
  const isDraft = state === 'draft'
  const { label, tone } = STATES[state]
  const name = `#${number} ${title}`
  const needsWork = checks.failed > 0 || reviewDecision === 'CHANGES_REQUESTED'
  return (
    <>
      <div className="pr-line">
        <Chip tone={tone}>{label}</Chip>
        <span className="pr-title">
          <WebLink url={url} tip="Open on GitHub">
            {name}
          </WebLink>
        </span>
      </div>
      <div className="pr-line num">
        <code className="clip">{head}</code>→<code className="clip">{base}</code>
        <LineCounts always insertions={pr.additions} deletions={pr.deletions} />
        <span>{`${pr.changedFiles} files`}</span>
        <ChecksSummary {...checks} />
        {reviewDecision && <Verdict decision={reviewDecision} />}
      </div>
      {(state === 'open' || isDraft) && (
        <>
          <div key={`${number} ${needsWork}`} className="pr-feedback">
            <Section title="Checks and comments" defaultOpen={needsWork}>
              <PrFeedbackPanel projectId={projectId} />
            </Section>
          </div>
          <div className="pr-line">
            <Button kind="quiet" onClick={() => onReview({ kind: 'branch', base, title: name })}>
              Review diff
            </Button>
            <Button kind="quiet" icon="arrow-out" onClick={() => window.open(url, '_blank', 'noreferrer')}>
              Open
            </Button>
            <span className="push" />
            {isDraft && (
              <Button
                disabled={isBusy}
                onClick={() =>
                  void run('Marking ready…', () => api.markPrReady(projectId, number), 'Ready for review.')
                }
              >
                Ready for review
              </Button>
            )}
            <MergeButton {...{ projectId, pr, run }} disabled={isBusy || isDraft} isDraft={isDraft} />
          </div>
        </>
      )}
    </>
  )
}

const ChecksSummary = ({ total, failed, pending, passed }: CurrentPr['checks']) => {
  if (!total) return null
  if (failed)
    return (
      <span className="pr-fact pr-failed">
        <Icon name="close" size={12} />
        {`${failed} failing`}
      </span>
    )
  if (pending)
    return (
      <span className="pr-fact">
        <Icon name="hourglass" size={12} />
        {`${pending} running`}
      </span>
    )
  return (
    <span className="pr-fact pr-passed">
      <Icon name="check" size={12} />
      {`${passed} checks`}
    </span>
  )
}

const Verdict = ({ decision }: { readonly decision: string }) => {
  if (decision === 'APPROVED') return <span className="pr-passed">Approved</span>
  if (decision === 'CHANGES_REQUESTED') return <span className="pr-failed">Changes requested</span>
  return <span>Review required</span>
}

type MergeButtonProps = Pick<CardProps, 'projectId' | 'run'> & {
  readonly pr: CurrentPr
  readonly disabled: boolean
  readonly isDraft: boolean
}

const MergeButton = ({ projectId, run, pr, disabled, isDraft }: MergeButtonProps) => {
  const { number, head, base } = pr
  const merge = async (deed: string, method: MergeMethod): Promise<void> => {
    const isSure = await askFirst({
      question: `${deed} #${number} into ${base} and delete the branch?`,
      deed,
    })
    if (isSure) await run('Merging…', () => api.mergePr(projectId, method, number), 'Merged.', [head, base])
  }
  return (
    <SplitButton
      kind="soft"
      disabled={disabled}
      tip={isDraft ? 'Mark it ready for review first' : undefined}
      menuLabel="Other merge methods"
      closeOnLeave
      menu={
        <>
          <MenuItem onClick={() => void merge('Merge', 'merge')}>Create a merge commit</MenuItem>
          <MenuItem onClick={() => void merge('Rebase and merge', 'rebase')}>Rebase and merge</MenuItem>
        </>
      }
      onClick={() => void merge('Squash and merge', 'squash')}
    >
      Squash & merge
    </SplitButton>
  )
}
