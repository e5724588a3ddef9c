/*
 * Lists the jobs that the manager suggests, each with a button to start it and one to dismiss it.
 * Neither button changes the list here: both send an action with the suggestion's id through act,
 * and the rows follow what the office then holds.
 */
import { quoted } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import { somethingRunning } from '../../../shared/focused/jobs/atWork'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Leaving } from '../../ui/overlays/Leaving'
import { usePresence } from '../../ui/overlays/usePresence'

type WhatsNextProps = {
  readonly office: OfficeState
  readonly managerName: string
  readonly act: (action: OfficeAction) => void
}

/** The jobs that the manager suggests. The week's plan goes first. */
export const WhatsNext = ({ office, managerName, act }: WhatsNextProps) => {
  // Missing suggestions count as none. The areas may be missing too, or hold no match for a job's
  // areaId; its team name is then left blank.
  const { week, suggestions = [], areas } = office
  // An open week empties the list instead of returning early, so the hook still runs and the rows
  // on screen can go through usePresence as leaving.
  const rows = usePresence(week?.status === 'open' ? [] : suggestions, ({ id }) => id)
  // Rows that are leaving still count, so the heading stays until the last one is gone.
  if (!rows.length) return null
  return (
    <section className="business-next" aria-label="What's next">
      <h2>
        {managerName} {somethingRunning(office) ? 'also suggests:' : 'suggests:'}
      </h2>
      <ul>
        {rows.map(({ item: { id, title, brief, areaId }, leaving }) => (
          <Leaving key={id} leaving={leaving}>
            <div className="card next-job">
              <button
                type="button"
                data-tip={visibleText(brief)}
                onClick={() => act({ type: 'suggestion_start', id })}
              >
                <span className="clip">{visibleText(title)}</span>
                <span className="next-team muted clip">{areas?.find(area => area.id === areaId)?.name}</span>
                <span className="next-start push">Start</span>
              </button>
              <Button
                icon="close"
                size="small"
                label={`Dismiss ${quoted(title)}`}
                tip="Dismiss"
                onClick={() => act({ type: 'suggestion_dismiss', id })}
              />
            </div>
          </Leaving>
        ))}
      </ul>
    </section>
  )
}
