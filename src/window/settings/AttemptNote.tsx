import type { Attempt } from './useAttempt'

/** What an attempt does now, or else how the last one ended. */
export const AttemptNote = ({ running, note }: Pick<Attempt, 'running' | 'note'>) => {
  const text = running || note?.text
  if (!text) return null
  return (
    <p
      className={note?.failed ? 'field-note field-problem' : 'field-note'}
      role={note?.failed ? 'alert' : 'status'}
    >
      {text}
    </p>
  )
}
