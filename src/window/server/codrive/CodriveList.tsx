import { useState } from 'react'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { DriveGrant, TeamMember } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { useAttempt } from '../../settings/useAttempt'
import { bringIntoView } from '../../ui/bringIntoView'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { clockTime } from '../../ui/format'
import { focusOn } from '../../ui/focusOn'
import { Select } from '../../ui/fields/Select'
import { useNow } from '../../ui/useNow'
import { left } from './driven'
import { useGrants } from './useGrants'
import './codrive.css'

type CodriveListProps = {
  readonly projectId: string
  /** The shared project's id on the server. */
  readonly remoteId: string
  readonly office: OfficeState
  /** The person among them. */
  readonly members: readonly TeamMember[]
  readonly userId: string | undefined
  /** The grant that the person drives with now. */
  readonly drivingId: string | undefined
  readonly onDrive: (grantId: string) => void
}

/** Whom the person lends an agent of the project to, and who lends them one. */
export const CodriveList = (props: CodriveListProps) => {
  const { remoteId, office, members, userId, drivingId, onDrive } = props
  const grants = useGrants().filter(({ projectRemoteId }) => projectRemoteId === remoteId)
  const teammates = members.filter(member => member.userId !== userId)
  const [open, setOpen] = useState(false)
  return (
    <section className="codrive" aria-label="Co-drive">
      <h2>
        Co-drive <Chip small>Beta</Chip>
      </h2>
      {!grants.length && !open && <p>Let a teammate drive one of your agents for a while.</p>}
      {grants.map(grant =>
        grant.mine ? (
          <Lent key={grant.id} grant={grant} office={office} />
        ) : (
          <Borrowed key={grant.id} grant={grant} isCurrent={grant.id === drivingId} onDrive={onDrive} />
        ),
      )}
      {!open && teammates.length > 0 && (
        <Button kind="quiet" icon="plus" className="channels-new" onClick={() => setOpen(true)}>
          Let someone drive
        </Button>
      )}
      {open && <LendForm {...props} teammates={teammates} onClose={() => setOpen(false)} />}
    </section>
  )
}

type LentProps = { readonly grant: DriveGrant; readonly office: OfficeState }

const Lent = ({ grant: { id, agentId, toName, expiresAt }, office }: LentProps) => {
  const driver = visibleText(toName)
  const agent = visibleText(office.agents.find(known => known.id === agentId)?.name ?? 'their lead')
  const now = useNow()
  const { running, note, attempt } = useAttempt()
  return (
    <div className="codrive-lent" data-tip={`${driver} can message ${agent} until ${clockTime(expiresAt)}`}>
      <p>
        {driver} drives {agent}
      </p>
      <span className="num">{left(expiresAt, now)}</span>
      {/* The list changes when it has worked. */}
      <Button
        kind="link"
        busy={running !== undefined}
        onClick={() => void attempt('Revoking', () => api.driveRevoke(id))}
      >
        Revoke
      </Button>
      {note && (
        <p className="field-problem" role="alert">
          {note.text}
        </p>
      )}
    </div>
  )
}

type BorrowedProps = {
  readonly grant: DriveGrant
  readonly isCurrent: boolean
  readonly onDrive: (grantId: string) => void
}

const Borrowed = ({ grant: { id, fromName, expiresAt }, isCurrent, onDrive }: BorrowedProps) => {
  const now = useNow()
  return (
    <button
      type="button"
      className="codrive-borrowed"
      aria-current={isCurrent ? 'page' : undefined}
      onClick={() => onDrive(id)}
    >
      <span>Drive {visibleText(fromName)}'s agent</span>
      <span className="num">{left(expiresAt, now)}</span>
    </button>
  )
}

const DURATIONS = [
  { value: '15', label: '15 minutes' },
  { value: '30', label: '30 minutes' },
  { value: '60', label: '1 hour' },
  { value: '120', label: '2 hours' },
  { value: '240', label: '4 hours' },
] as const

type LendFormProps = Pick<CodriveListProps, 'projectId' | 'office'> & {
  readonly teammates: readonly TeamMember[]
  readonly onClose: () => void
}

const LendForm = ({ projectId, office: { agents }, teammates, onClose }: LendFormProps) => {
  const [driverId, setDriverId] = useState<string>()
  const [agentId, setAgentId] = useState<string>()
  const [minutes, setMinutes] = useState<string>('60')
  const { running, note, attempt } = useAttempt()
  const driver = teammates.find(({ userId }) => userId === driverId) ?? teammates[0]
  const agent = agents.find(({ id }) => id === agentId) ?? agents.find(({ orchestrator }) => orchestrator)

  const submit = async (): Promise<void> => {
    if (!driver) return
    const given = await attempt('Giving', async () => {
      await api.driveGrant(projectId, driver.userId, agent?.id ?? '', Number(minutes))
    })
    if (given) onClose()
  }
  return (
    <form
      ref={bringIntoView}
      className="codrive-form"
      onSubmit={event => {
        event.preventDefault()
        void submit()
      }}
    >
      <Select
        ref={focusOn}
        label="Teammate"
        value={driver?.userId ?? ''}
        options={teammates.map(({ userId, name }) => ({ value: userId, label: visibleText(name) }))}
        onChange={setDriverId}
      />
      <Select
        label="Agent"
        value={agent?.id ?? ''}
        options={agents.map(({ id, name }) => ({ value: id, label: visibleText(name) }))}
        onChange={setAgentId}
      />
      <Select label="For how long" value={minutes} options={DURATIONS} onChange={setMinutes} />
      <p className="muted">
        It runs on your {SYSTEM.computer} with your permissions. You'll see everything they send.
      </p>
      {note && (
        <p className="field-problem" role="alert">
          {note.text}
        </p>
      )}
      <div className="codrive-answers">
        <Button kind="quiet" onClick={onClose}>
          Cancel
        </Button>
        <Button kind="soft" type="submit" busy={running !== undefined} disabled={!driver}>
          Give access
        </Button>
      </div>
    </form>
  )
}
