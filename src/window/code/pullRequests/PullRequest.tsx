/*
 * Shows a pull request as a state chip with its link and a line of facts, and, while it is open or
 * a draft, the feedback panel and the buttons that move it on. Merged and closed ones get the
 * first two lines alone. It keeps no state of its own: what it shows is worked out from the given
 * pull request at each render. Marking it ready and merging both go through the run that is passed
 * in, with a label for the meantime and a text for success.
 */
import { plural } from '../../../shared/basics/words'
import type { CurrentPr, MergeMethod } from '../../../shared/channels/github'
import { api } from '../../app/state/api'
import { SplitButton } from '../../ui/buttons/SplitButton'
import { Button } from '../../ui/buttons/Button'
import { askFirst } from '../../ui/overlays/askFirst'
import { MenuItem } from '../../ui/overlays/Menu'
import { Section } from '../../ui/Section'
import type { Tone } from '../../ui/signs/Chip'
import { Chip } from '../../ui/signs/Chip'
import { Icon } from '../../ui/signs/Icon'
import { WebLink } from '../../ui/WebLink'
import { LineCounts } from '../changes/FileMarks'
import { PrFeedbackPanel } from './PrFeedbackPanel'
import type { CardProps } from './standing'

const STATES: Readonly<Record<'merged' | 'closed' | 'draft' | 'open', { label: string; tone?: Tone }>> = {
  merged: { label: 'Merged', tone: 'merged' },
  closed: { label: 'Closed', tone: 'danger' },
  draft: { label: 'Draft' },
  open: { label: 'Open', tone: 'ok' },
}

/**
 * Merged and closed are checked before the draft flag, so a draft that was closed reads as Closed.
 * Any other state counts as open or draft.
 */
const stateOf = ({ state, isDraft }: CurrentPr): keyof typeof STATES => {
  if (state === 'MERGED') return 'merged'
  if (state === 'CLOSED') return 'closed'
  return isDraft ? 'draft' : 'open'
}

/** The checked-out branch's pull request: how it stands, and what brings it on. */
export const PullRequest = ({
  projectId,
  pr,
  isBusy,
  run,
  onReview,
}: CardProps & { readonly pr: CurrentPr }) => {
  const { number, title, url, base, head, checks, reviewDecision } = pr
  const state = stateOf(pr)
  const isDraft = state === 'draft'
  const { label, tone } = STATES[state]
  const name = `#${number} ${title}`
  // This is part of the feedback block's key as well as the section's default. When a check of #7
  // fails, the key goes from "7 false" to "7 true", so the section is mounted anew with the new
  // default. State held inside the block is dropped at that moment.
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
        <span>{plural(pr.changedFiles, 'file')}</span>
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

/**
 * The worst news wins: with 5 checks, 1 failed and 2 pending, it says "1 failing" and leaves out
 * the rest. The passed count shows once none is failed or pending.
 */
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
      {plural(passed, 'check')}
    </span>
  )
}

/**
 * Any decision but these two reads as review required. An empty one doesn't get here, since the
 * caller leaves the verdict out.
 */
const Verdict = ({ decision }: { readonly decision: string }) => {
  if (decision === 'APPROVED') return <span className="pr-passed">Approved</span>
  if (decision === 'CHANGES_REQUESTED') return <span className="pr-failed">Changes requested</span>
  return <span>Review required</span>
}

/**
 * The disabled flag already covers drafts; isDraft comes along to choose the tip that says why.
 */
type MergeButtonProps = Pick<CardProps, 'projectId' | 'run'> & {
  readonly pr: CurrentPr
  readonly disabled: boolean
  readonly isDraft: boolean
}

const MergeButton = ({ projectId, run, pr, disabled, isDraft }: MergeButtonProps) => {
  const { number, head, base } = pr
  // The deed opens the question and also goes to askFirst by itself: "Rebase and merge" for #7
  // into main asks "Rebase and merge #7 into main and delete the branch?". A no returns before run
  // is called, so no step is started.
  const merge = async (deed: string, method: MergeMethod): Promise<void> => {
    const isSure = await askFirst({
      question: `${deed} #${number} into ${base} and delete the branch?`,
      deed,
    })
    if (!isSure) return
    // False is no failure: the request was accepted, but the merge is still to come.
    const say = (hasMerged: boolean): string => (hasMerged ? 'Merged.' : "Handed to GitHub's merge queue.")
    // Both branches are named because the checkout may be on base once head is merged and deleted.
    // With run's default the note would belong to the branch from before alone.
    await run('Merging…', () => api.mergePr(projectId, method, number), say, [head, base])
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
