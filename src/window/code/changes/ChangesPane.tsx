import { useState } from 'react'
import type { GitStatus } from '../../../shared/channels/git'
import { api } from '../../app/state/api'
import { atFirstUse } from '../../app/atFirstUse'
import { Button } from '../../ui/buttons/Button'
import { Empty } from '../../ui/Empty'
import { Icon } from '../../ui/signs/Icon'
import type { PaneProps } from '../panes/bodies'
import { LeftEdits } from '../branches/LeftEdits'
import { PullRequestCard } from '../pullRequests/PullRequestCard'
import type { ReviewSource } from '../review/useReviewFiles'
import { StatusLine } from '../StatusLine'
import { repoChanged, useRepoState } from '../useRepoState'
import { CommitBox } from './CommitBox'
import { FileList } from './FileList'
import type { GitWork } from './useGitWork'
import { useGitWork } from './useGitWork'
import './ChangesPane.css'

const DiffViewer = atFirstUse(async () => (await import('../review/DiffViewer')).DiffViewer)

/** The project's working tree: what changed, and the way into the history and to GitHub. */
export const ChangesPane = ({ project: { id: projectId, folder } }: PaneProps) => {
  const work = useGitWork(projectId)
  const { state: repo } = useRepoState(projectId)
  const { status, note, running, run, retry } = work
  const [review, setReview] = useState<ReviewSource>()
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [above, setAbove] = useState<HTMLElement | null>(null)
  if (!status)
    return (
      <div className="changes">
        {note ? (
          <p className="changes-note changes-failed" role="alert">
            {`Couldn't read the changes: ${note.text} `}
            <Button kind="link" onClick={retry}>
              Retry
            </Button>
          </p>
        ) : (
          <p className="changes-note">Loading…</p>
        )}
      </div>
    )
  if (!status.repo)
    return (
      <div className="changes">
        <Empty icon="branch" title="This folder isn't a Git repository.">
          <Button
            kind="primary"
            busy={running !== undefined}
            onClick={() => run('Initializing…', () => api.gitInit(projectId).finally(repoChanged))}
          >
            Initialize repository
          </Button>
        </Empty>
        <StatusLine busy={running} note={note} />
      </div>
    )
  const isClean = !status.staged.length && !status.changes.length
  return (
    <div ref={setScroller} className="changes">
      <div ref={setAbove}>
        <Head
          {...{ projectId, status, work }}
          onReview={isClean ? undefined : () => setReview({ kind: 'working' })}
        />
        <LeftEdits {...{ projectId, repo }} />
        <PullRequestCard projectId={projectId} onReview={setReview} renewal={work.ended} />
        <CommitBox {...{ projectId, status, work }} />
        <StatusLine busy={running} note={note} />
        {isClean && running === undefined && (
          <p className="changes-note">No changes. Everything is committed.</p>
        )}
      </div>
      <FileList {...{ projectId, folder, status, work, scroller, above }} />
      {review && <DiffViewer projectId={projectId} source={review} onClose={() => setReview(undefined)} />}
    </div>
  )
}

type HeadProps = {
  readonly projectId: string
  readonly status: GitStatus
  readonly work: GitWork
  readonly onReview: (() => void) | undefined
}

const Head = ({ projectId, status, work: { running, run, refresh }, onReview }: HeadProps) => {
  const { branch, upstream } = status
  const sync = syncOf(status)
  const pull = async (): Promise<string> => {
    await api.gitSync(projectId)
    return 'Synced.'
  }
  const push = async (): Promise<string> => {
    await api.gitPush(projectId)
    return 'Pushed.'
  }
  return (
    <header className="changes-head">
      <div>
        <Icon name="branch" />
        <b className="clip" data-tip={branch}>
          {isOnBranch(status) ? branch : 'detached'}
        </b>
        {upstream && (
          <>
            <Icon name="arrow-right" size={12} />
            <span className="muted clip" data-tip={upstream}>
              {upstream}
            </span>
          </>
        )}
      </div>
      <div className="push">
        {sync && (
          <Button
            size="small"
            className="num"
            disabled={running !== undefined}
            onClick={() => (status.behind ? run('Syncing…', pull) : run('Pushing…', push))}
          >
            {sync}
          </Button>
        )}
        {onReview && (
          <Button icon="expand" size="small" label="Review all uncommitted changes" onClick={onReview} />
        )}
        <Button icon="reload" size="small" label="Refresh" onClick={refresh} />
      </div>
    </header>
  )
}

const isOnBranch = ({ branch }: GitStatus): boolean => branch !== undefined && branch !== 'HEAD'

/** What brings the branch and its upstream together; nothing when they are, or when there is nothing to push. */
const syncOf = (status: GitStatus): string | undefined => {
  const { ahead, behind, upstream, hasCommits } = status
  if (behind) return `Sync ↓${behind}${ahead ? ` ↑${ahead}` : ''}`
  if (ahead) return `Push ↑${ahead}`
  return !upstream && hasCommits && isOnBranch(status) ? 'Publish branch' : undefined
}
