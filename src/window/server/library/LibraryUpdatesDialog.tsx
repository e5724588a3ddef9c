/*
 * Shows, for each agent with a newer library version, who changed it, which fields differ and a
 * line diff of its instructions, with a button to take it over and one to keep the person's own.
 * The updates belong to the parent: a decision goes to the API first, and then the parent is told
 * to drop the update or to read the list again. Nothing is kept here but the running attempt,
 * which disables the decision buttons of every section.
 */
import type { LibraryUpdate } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { LineDiff } from '../../board/diffs/LineDiff'
import { visibleText } from '../../markdown/visibleText'
import { AttemptNote } from '../../settings/AttemptNote'
import { useAttempt } from '../../settings/useAttempt'
import { Button } from '../../ui/buttons/Button'
import { Dialog } from '../../ui/overlays/Dialog'
import { errorText, timeAgo } from '../../ui/format'
import { FieldChanges } from './FieldChanges'

type LibraryUpdatesDialogProps = {
  readonly projectId: string
  readonly updates: readonly LibraryUpdate[]
  /**
   * Called only once the decision went through. The parent then hides this version of the agent,
   * and closes the dialog when no update is left.
   */
  readonly onDecided: (update: LibraryUpdate) => void
  /** What shows may be out of date. */
  readonly onRefused: () => Promise<void>
  readonly onClose: () => void
}

/** What changed in the library, for the person to take over or not, agent by agent. */
export const LibraryUpdatesDialog = ({
  projectId,
  updates,
  onDecided,
  onRefused,
  onClose,
}: LibraryUpdatesDialogProps) => {
  const { running, note, attempt } = useAttempt()
  // Keeping one's own is a request too, with `apply` false, and not just a closed section. The
  // updatedAt of the update on screen goes along, so the request names the version that the person
  // decided on.
  const decide = async (update: LibraryUpdate, apply: boolean): Promise<void> => {
    const { agentId, name, updatedAt } = update
    const isDone = await attempt(apply ? 'Updating…' : 'Keeping yours…', () =>
      api.libraryUpdate(projectId, agentId, apply, updatedAt).catch((error: unknown) => {
        // The note stands in the dialog's foot, away from the agent's section, so the message has
        // to name the agent and what was tried. The first error stays reachable as the cause.
        throw new Error(`Couldn't ${apply ? 'update' : 'keep'} ${name}: ${errorText(error)}`, {
          cause: error,
        })
      }),
    )
    // The parent pauses its regular reading while the dialog is open, so after a refusal this call
    // is what brings a newer list.
    if (isDone) onDecided(update)
    else await onRefused()
  }
  return (
    <Dialog
      title="Library updates"
      width={640}
      onClose={onClose}
      foot={
        <>
          <AttemptNote running={running} note={note} />
          <Button kind="primary" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <div className="library-changes">
        {updates.map(update => (
          <section key={update.agentId}>
            <header>
              <div>
                <h3 className="clip">{visibleText(update.name)}</h3>
                <p className="clip muted small">
                  changed by {visibleText(update.updatedByName)}, {timeAgo(update.updatedAt)}
                </p>
              </div>
              <Button
                size="small"
                disabled={running !== undefined}
                onClick={() => void decide(update, false)}
              >
                Keep mine
              </Button>
              <Button
                kind="soft"
                size="small"
                disabled={running !== undefined}
                onClick={() => void decide(update, true)}
              >
                Update
              </Button>
            </header>
            <FieldChanges update={update} />
            <LineDiff a={update.mine.instructions ?? ''} b={update.theirs.instructions} />
          </section>
        ))}
      </div>
    </Dialog>
  )
}
