/*
 * Lays out the main page of one business: a scrolling column with the state line, the week's plan,
 * the needs, the team and the suggestions, and the ask dock after it. SimpleHome joins the two
 * halves: the team map's hire and ask buttons reach the dock through a ref. The callbacks and the
 * host record are kept stable, because Page is memoised and would otherwise see new props on each
 * render of its parent.
 */
import { useMemo, useRef } from 'react'
import type { Project } from '../../../shared/app/projects'
import type { OfficeState } from '../../app/state/officeState'
import { memoOnOffice, useStable } from '../../app/state/stable'
import { useNow } from '../../ui/useNow'
import { ServerAway } from '../../server/ServerAway'
import { StopPlan } from '../cards/StopPlan'
import { WeekCard } from '../cards/WeekCard'
import type { AskDockHandle } from '../dock/AskDock'
import { AskDock } from '../dock/AskDock'
import { followAsk, hireLeadAsk } from '../dock/homeAsks'
import type { NeedHost } from '../needs/NeedRow'
import { homeLine } from './homeLine'
import { NeedsSection } from './NeedsSection'
import { TeamMap } from './TeamMap'
import { WhatsNext } from './WhatsNext'
import './SimpleHome.css'

type SimpleHomeProps = NeedHost & { readonly project: Project; readonly office: OfficeState }

/** The main page of a business: what needs the owner, who works on what, and what the manager suggests. */
export const SimpleHome = ({ project, office, ...given }: SimpleHomeProps) => {
  const onAsked = useStable((label: string) => followAsk(project.id, office, label))
  // The new onAsk stands after the spread, so it replaces the one that came in with the props.
  const host = useHost({ ...given, onAsk: onAsked })
  // Empty until the dock has mounted, which is why the calls below use ?. and do nothing before
  // that.
  const dock = useRef<AskDockHandle>(null)
  const onHire = useStable((team: string) => dock.current?.ask(hireLeadAsk(team)))
  // Hiring passes a whole request to ask, while this passes only an opening to draft: for a team
  // named Sales it is "About Sales: ", and the owner writes the rest.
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
    // The week's card is drawn only while the week is open. Its key is the week's id, so another
    // week gets a new card and no state is carried over.
    const { week, agents } = office
    const { act, onTalk } = host
    // A built-in orchestrator doesn't count. Without a manager the page says "Your manager", the
    // team map has no button at its top, and its tiles can't hire or ask.
    const manager = agents.find(({ orchestrator, builtIn }) => orchestrator && !builtIn)
    const managerName = manager?.name ?? 'Your manager'
    return (
      <div className="business-column">
        <header>
          <h1 className="clip">{name}</h1>
          <p>
            {homeLine(office, managerName)}
            <StopPlan {...{ office, act }} inline />
          </p>
        </header>
        <ServerAway office={office} />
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
