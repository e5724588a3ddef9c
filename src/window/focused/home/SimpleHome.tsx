import { useMemo, useRef } from 'react'
import type { Project } from '../../../shared/app/projects'
import { somethingRunning, tasksUnderWay } from '../../../shared/focused/jobs/atWork'
import { line } from '../../../shared/focused/needs/items'
import { findTask } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { memoOnOffice, useStable } from '../../app/state/stable'
import { tasksById } from '../../app/state/taskList'
import { useNow } from '../../ui/useNow'
import { StopPlan } from '../cards/StopPlan'
import { WeekCard } from '../cards/WeekCard'
import type { AskDockHandle } from '../dock/AskDock'
import { AskDock } from '../dock/AskDock'
import { followAsk, hireLeadAsk } from '../dock/homeAsks'
import type { NeedHost } from '../needs/NeedRow'
import { needsCount } from '../needs/officeNeeds'
import { isDoneForToday, statusLook, type StatusTone } from '../people/status'
import { NeedsSection } from './NeedsSection'
import { TeamMap } from './TeamMap'
import { WhatsNext } from './WhatsNext'
import './SimpleHome.css'

type SimpleHomeProps = NeedHost & { readonly project: Project; readonly office: OfficeState }

/** The main page of a business: what needs the owner, who works on what, and what the manager suggests. */
export const SimpleHome = ({ project, office, ...given }: SimpleHomeProps) => {
  const onAsked = useStable((label: string) => followAsk(project.id, office, label))
  const host = useHost({ ...given, onAsk: onAsked })
  const dock = useRef<AskDockHandle>(null)
  const onHire = useStable((team: string) => dock.current?.ask(hireLeadAsk(team)))
  const onAsk = useStable((team: string) => dock.current?.draft(`About ${team}: `))
  return (
    <main className="business" aria-label="Home">
      <div className="business-scroll">
        <Page {...{ project, office, host, onHire, onAsk }} />
      </div>
      <AskDock
        ref={dock}
        projectId={project.id}
        office={office}
        act={host.act}
        onOpenAgent={host.onOpenAgent}
      />
    </main>
  )
}

type PageProps = Pick<SimpleHomeProps, 'project' | 'office'> & {
  readonly host: NeedHost
  readonly onHire: (team: string) => void
  readonly onAsk: (team: string) => void
}

/** Only the dock reads the chats, which change more often than all else. */
const Page = memoOnOffice(
  ({ project, office, host, onHire, onAsk }: PageProps) => {
    const now = useNow()
    const { id: projectId, name } = project
    const { week, agents } = office
    const { act, onTalk } = host
    const manager = agents.find(({ orchestrator, builtIn }) => orchestrator && !builtIn)
    const managerName = manager?.name ?? 'Your manager'
    return (
      <div className="business-column">
        <header>
          <h1 className="clip">{name}</h1>
          <p>
            {summaryOf(office, managerName)}
            <StopPlan {...{ office, act }} inline />
          </p>
        </header>
        {week?.status === 'open' && (
          <WeekCard key={week.id} {...{ week, office, act, managerName }} onChange={onTalk} />
        )}
        <NeedsSection {...{ projectId, office, host }} />
        <TeamMap {...{ projectId, office, manager, now, host, onHire, onAsk }} />
        <WhatsNext {...{ office, managerName, act }} />
      </div>
    )
  },
  ['messages', 'olderMessages', 'turns', 'commands', 'tokensToday', 'docOpened'],
)

const summaryOf = (office: OfficeState, managerName: string): string => {
  const { agents, tasks } = office
  const idsOf = (tone: StatusTone): readonly string[] =>
    agents.filter(agent => !agent.builtIn && statusLook(agent, office).dot === tone).map(({ id }) => id)
  const busy = idsOf('busy').length
  const news = line(
    busy > 0 && `${busy} ${busy === 1 ? 'person' : 'people'} working`,
    office.week?.status === 'open' && `${managerName}'s plan is ready`,
  )
  if (news) return news
  // A job that waits for the owner gets on no further, though its task goes on.
  const waiting = idsOf('needs')
  const underWay = tasksUnderWay(tasks).filter(({ agentId }) => !waiting.includes(agentId))
  const runs =
    (somethingRunning({ agents, tasks: underWay }) && !isDoneForToday(office)) || isTeammateAtWork(office)
  // After Go, the order of the jobs is worked out first.
  if (runs || office.autopilot.status === 'planning') return 'The team is working'
  return office.suggestions?.length || needsCount(office) ? 'Nothing running' : 'All quiet'
}

/** Whether a job runs on the computer of somebody else who shares the business. */
const isTeammateAtWork = ({ board, tasks, myReviews }: OfficeState): boolean =>
  myReviews?.userId !== undefined &&
  board.some(
    ({ column, taskId }) => column === 'doing' && taskId !== undefined && !findTask(tasksById(tasks), taskId),
  )

/** The same ways out as one record, which keeps its identity. */
const useHost = ({
  act,
  onTalk,
  onAsk,
  onOpenAgent,
  onConnection,
  onOpenDoc,
  onOpenBoard,
  onSettings,
}: NeedHost): NeedHost =>
  useMemo(
    () => ({ act, onTalk, onAsk, onOpenAgent, onConnection, onOpenDoc, onOpenBoard, onSettings }),
    [act, onTalk, onAsk, onOpenAgent, onConnection, onOpenDoc, onOpenBoard, onSettings],
  )
