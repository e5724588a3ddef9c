/*
 * Asks whether to include costs, then has the api save the board, or one sprint of it, as a web
 * page. The dialog closes itself when the export succeeds; otherwise it stays open, with room for
 * a note on what went wrong.
 */
import { useState } from 'react'
import { api } from '../../app/state/api'
import { useTerm } from '../../app/view'
import { useAttempt } from '../../settings/useAttempt'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Dialog } from '../../ui/overlays/Dialog'

type ExportBoardProps = {
  readonly projectId: string
  /** The sprint on show; without one, every card. */
  readonly sprintId: string | undefined
  readonly onClose: () => void
}

/** Saves the board as one web page. */
export const ExportBoard = ({ projectId, sprintId, onClose }: ExportBoardProps) => {
  const word = useTerm()('sprint').toLowerCase()
  // Off at first, so costs go into the page only when the person asks for them.
  const [costs, setCosts] = useState(false)
  const { running, note, attempt } = useAttempt()
  // onClose comes after the await, so a failed export leaves the dialog and its checkbox in place
  // for another try.
  const save = (): void =>
    void attempt('Saving…', async () => {
      await api.exportBoard(projectId, { sprintId, costs })
      onClose()
    })
  // While the export runs, its progress text takes the place of "Save…" on the button.
  return (
    <Dialog
      title="Export board snapshot"
      text={`One web page of ${sprintId ? `this ${word}'s cards` : 'every card'}: titles, briefs, done-whens and who has them. No chats or review notes.`}
      onClose={onClose}
      foot={
        <>
          <Button kind="quiet" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" data-autofocus busy={Boolean(running)} onClick={save}>
            {running ?? 'Save…'}
          </Button>
        </>
      }
    >
      <div className="board-export">
        <Checkbox checked={costs} onChange={setCosts}>
          Include costs
        </Checkbox>
        {note && <Banner tone="danger">{note.text}</Banner>}
      </div>
    </Dialog>
  )
}
