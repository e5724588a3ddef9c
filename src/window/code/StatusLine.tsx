import { classes } from '../ui/classes'
import { Spinner } from '../ui/signs/Spinner'
import './StatusLine.css'

/** What the last step ended with. */
export type Note = { readonly text: string; readonly failed?: true }

type StatusLineProps = {
  /** What runs now. */
  readonly busy: string | undefined
  readonly note: Note | undefined
}

/** Under what one can press: what runs, or else what the last step ended with. */
export const StatusLine = ({ busy, note }: StatusLineProps) => {
  if (busy === undefined && !note) return null
  const failed = busy === undefined && note?.failed
  return (
    <p className={classes('status-line', failed && 'status-line-failed')} role={failed ? 'alert' : 'status'}>
      {busy === undefined ? (
        note?.text
      ) : (
        <>
          <Spinner />
          {busy}
        </>
      )}
    </p>
  )
}
