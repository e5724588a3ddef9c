import { useContext, useState } from 'react'
import { plural } from '../../../shared/basics/words'
import type { Promoted, PromoteInfo } from '../../../shared/channels/branches'
import { branchLabel } from '../../../shared/git/branches'
import { api } from '../../app/state/api'
import { useLive } from '../../app/state/useLive'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { DialogPanel, Modal } from '../../ui/overlays/Dialog'
import { WebLink } from '../../ui/WebLink'
import { FileLinkContext } from '../files/fileLinks'
import { StatusLine } from '../StatusLine'
import { useDeed } from '../useDeed'
import { repoChanged } from '../useRepoState'
import './PromoteDialog.css'

type PromoteDialogProps = {
  readonly projectId: string
  readonly onClose: () => void
  /** After a promote. */
  readonly onDone: () => void
}

const CHECKING = 'Running the checks…'
const PROMOTING = 'Promoting…'

/** Brings the work branch's commits to the base, once the project's checks passed on them. */
export const PromoteDialog = ({ projectId, onClose, onDone }: PromoteDialogProps) => {
  const view = useView()
  const { review } = useContext(FileLinkContext)
  // What runs goes on when the dialog is closed, and one that is opened meanwhile follows it.
  const { running, note, ended, run } = useDeed(`promote ${projectId}`)
  const { value: info, error, refresh } = useLive(api.promoteInfo, projectId, { renewal: ended })
  const [promoted, setPromoted] = useState<Promoted & { readonly commits: number }>()

  const runChecks = (): Promise<void> =>
    run(CHECKING, async () => {
      await api.runPromoteChecks(projectId)
      await refresh()
      return undefined
    })
  const promote = (): Promise<void> =>
    run(PROMOTING, async () => {
      const commits = info?.commits.length ?? 0
      setPromoted({ ...(await api.promote(projectId, info?.via)), commits })
      repoChanged()
      return undefined
    })

  const label = (branch: string): string => branchLabel(view, branch, info ?? {})
  const title = info ? `Promote ${label(info.work)} to ${label(info.base)}` : 'Promote'
  if (!info || promoted)
    return (
      <Modal label="Promote" width={520} onClose={onClose}>
        <DialogPanel
          title={title}
          onClose={onClose}
          foot={
            promoted && (
              <Button kind="primary" data-autofocus onClick={onDone}>
                Done
              </Button>
            )
          }
        >
          {info && promoted ? (
            <p>
              {'prUrl' in promoted ? (
                <>
                  Opened a pull request: <WebLink url={promoted.prUrl}>{promoted.prUrl}</WebLink>
                </>
              ) : (
                `Merged ${plural(promoted.commits, 'commit')} into ${label(info.base)}.`
              )}
            </p>
          ) : (
            <p className="muted">{error ?? 'Reading the branch…'}</p>
          )}
        </DialogPanel>
      </Modal>
    )

  const { cards, commits, gate, via, base } = info
  return (
    <Modal label="Promote" width={520} onClose={onClose}>
      <DialogPanel
        title={title}
        onClose={onClose}
        foot={
          <>
            {!gate.ok && <span className="promote-reason">{gate.reason}</span>}
            <Button kind="quiet" onClick={onClose}>
              Cancel
            </Button>
            <Button
              kind="primary"
              disabled={!gate.ok || running === CHECKING}
              busy={running === PROMOTING}
              onClick={() => void promote()}
            >
              {running === PROMOTING
                ? PROMOTING
                : via === 'pr'
                  ? `Open a PR to ${base}`
                  : `Merge into ${base}`}
            </Button>
          </>
        }
      >
        {cards.length > 0 && (
          <section className="promote-part" aria-label="Cards">
            <h3>{plural(cards.length, 'card')}</h3>
            <ul>
              {cards.map(card => (
                <li key={card.id} className="clip" data-tip={card.title}>
                  {card.title}
                </li>
              ))}
            </ul>
          </section>
        )}
        <section className="promote-part" aria-label="Commits">
          <header>
            <h3>{`${plural(commits.length, 'commit')} since the last promote`}</h3>
            {review && commits.length > 0 && (
              <Button kind="link" onClick={() => review({ kind: 'branch', base, head: info.work, title })}>
                Review changes
              </Button>
            )}
          </header>
          <ul>
            {commits.map(({ sha, subject }) => (
              <li key={sha} className="clip" data-tip={subject}>
                {view === 'developer' && <code>{sha} </code>}
                {subject}
              </li>
            ))}
          </ul>
        </section>
        <Checks info={info} busy={running} onRun={() => void runChecks()} />
        <StatusLine busy={undefined} note={note} />
      </DialogPanel>
    </Modal>
  )
}

/** How much of a failed run's output shows. */
const MOST_OUTPUT = 4000

type ChecksProps = {
  readonly info: PromoteInfo
  readonly busy: string | undefined
  readonly onRun: () => void
}

const Checks = ({ info: { checksCommand, checks, headSha, running }, busy, onRun }: ChecksProps) => {
  const fresh = checks && checks.sha === headSha ? checks : undefined
  const isRunning = busy === CHECKING || running === true
  const output = fresh && !fresh.ok && !isRunning ? fresh.output.slice(-MOST_OUTPUT) : ''
  return (
    <section className="promote-part" aria-label="Checks">
      <h3>Checks</h3>
      {checksCommand ? (
        <div className="promote-checks">
          <Chip
            busy={isRunning}
            tone={isRunning || !fresh ? undefined : fresh.ok ? 'ok' : 'danger'}
            data-tip={checksCommand}
          >
            {isRunning
              ? 'Running…'
              : fresh
                ? fresh.ok
                  ? 'Passed'
                  : 'Failed'
                : checks
                  ? 'Out of date: new commits since'
                  : 'Not run yet'}
          </Chip>
          <Button disabled={busy !== undefined || running} onClick={onRun}>
            {fresh ? 'Run again' : 'Run checks'}
          </Button>
        </div>
      ) : (
        <p className="muted">
          No checks set up. Add a checks command in Project settings to have them gate promotes.
        </p>
      )}
      {output.trim() && <pre className="printed">{output}</pre>}
    </section>
  )
}
