/*
 * Sums up a project's uncommitted lines and files in a row, and commits them through a small form
 * below it. One piece of state, the message, decides which controls show: undefined means the form
 * is closed, while a string, even an empty one, means it is open and hides the row's button.
 * Submitting sends the trimmed text to git by way of useDeed, whose running words and closing note
 * end up in the status line or on the form's button.
 */
import type { SubmitEvent } from 'react'
import { useState } from 'react'
import { plural } from '../../../shared/basics/words'
import type { ProjectEnv } from '../../../shared/channels/agents'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { focusOn } from '../../ui/focusOn'
import { Section } from '../../ui/Section'
import { TextField } from '../../ui/fields/TextField'
import { LineCounts } from '../changes/FileMarks'
import { Row, RowToCome } from '../panes/Row'
import { StatusLine } from '../StatusLine'
import { useDeed } from '../useDeed'
import { repoChanged } from '../useRepoState'

type ChangesProps = {
  readonly projectId: string
  /** Null without a repository, and undefined until that is known. */
  readonly git: ProjectEnv['git'] | undefined
  readonly onOpen: () => void
}

/** How much isn't committed yet, and a quick way to commit it all. */
export const Changes = ({ projectId, git, onOpen }: ChangesProps) => {
  /** While it is being written. */
  const [message, setMessage] = useState<string>()
  const { running, note, run } = useDeed(`overview ${projectId}`)
  // While this holds, the field is read-only, Cancel is disabled and the row offers no button, so
  // the form can't change under a commit that is on its way.
  const isCommitting = running !== undefined

  const commit = (event: SubmitEvent): void => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    const text = message?.trim()
    // A blank message ends here as well: the button is disabled for it, but this check doesn't
    // rely on that.
    if (!text) return
    void run('Committing…', async () => {
      try {
        const said = await api.gitCommit(projectId, text)
        // Reached only once the commit went through. A failure skips it, so the form stays open
        // with its text for another try.
        setMessage(undefined)
        // Git may answer with several lines, and the note takes the first: "a\nb" gives "a". Empty
        // output splits into one empty string, which is why the fallback uses || and not ??.
        return { text: said.split('\n')[0] || 'Committed.' }
      } finally {
        // Runs after a failure too, as an error doesn't prove that the repository was left as it
        // was.
        repoChanged()
      }
    })
  }
  return (
    <Section title="Changes">
      {git === undefined && <RowToCome />}
      {git === null && <p className="overview-none">Initialize Git above to track changes.</p>}
      {git && (
        <Row
          label={
            <>
              <LineCounts {...git} always />
              <span className="muted">{` ${plural(git.changedFiles, 'file')}`}</span>
            </>
          }
          // Once its button has gone, the pointer rests on the row, and a tooltip would cover the form.
          tip={message === undefined ? 'Open the Changes pane' : undefined}
          onClick={onOpen}
          action={
            git.changedFiles > 0 &&
            message === undefined &&
            !isCommitting && (
              <Button size="small" onClick={() => setMessage('')}>
                Commit changes
              </Button>
            )
          }
        />
      )}
      {message !== undefined && (
        <form className="overview-commit" onSubmit={commit}>
          <TextField
            aria-label="Commit message"
            placeholder="Commit message"
            ref={focusOn}
            readOnly={isCommitting}
            value={message}
            onChange={setMessage}
          />
          <Button type="submit" kind="primary" size="small" busy={isCommitting} disabled={!message.trim()}>
            {isCommitting ? 'Committing…' : 'Commit'}
          </Button>
          <Button kind="quiet" size="small" disabled={isCommitting} onClick={() => setMessage(undefined)}>
            Cancel
          </Button>
        </form>
      )}
      <StatusLine busy={message === undefined ? running : undefined} note={note} />
    </Section>
  )
}
