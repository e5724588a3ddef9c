import type { ReactNode } from 'react'
import type { Project } from '../../shared/app/projects'
import type { OtherProject } from '../../shared/board/search'
import { BoardView } from '../board/screen/BoardScreen'
import { Chat } from '../chat/Chat'
import { PermissionCard } from '../chat/Conversation'
import { raise } from './appEvents'
import { atFirstUse } from './atFirstUse'
import type { OfficeState } from './state/officeState'
import { hasScreen } from './places/screens'
import { sameItems, useSame, useStable } from './state/stable'
import type { Frame } from './useFrame'

const TeamChatView = atFirstUse(async () => (await import('../server/chat/TeamChatView')).TeamChatView)
const SimpleHome = atFirstUse(async () => (await import('../focused/home/SimpleHome')).SimpleHome)
const AutopilotView = atFirstUse(async () => (await import('../autopilot/AutopilotView')).AutopilotView)
const SimpleBoard = atFirstUse(async () => (await import('../focused/board/SimpleBoard')).SimpleBoard)
const CheckerView = atFirstUse(async () => (await import('../focused/checker/CheckerView')).CheckerView)
const ToolsView = atFirstUse(async () => (await import('../focused/tools/ToolsView')).ToolsView)
const AgentsView = atFirstUse(async () => (await import('../agents/page/AgentsView')).AgentsView)
const DocumentsView = atFirstUse(async () => (await import('../documents/DocumentsView')).DocumentsView)
const NotesView = atFirstUse(async () => (await import('../documents/notes/NotesView')).NotesView)
const FormerChat = atFirstUse(async () => (await import('../chat/FormerChat')).FormerChat)
const ChangelogView = atFirstUse(async () => (await import('../board/changelog/ChangelogView')).ChangelogView)

/** By view, what a person soon gets to see. */
export const NEXT_SCREENS = {
  simple: [
    SimpleHome,
    PermissionCard,
    DocumentsView,
    ToolsView,
    CheckerView,
    SimpleBoard,
    // What the team writes is read here more than anywhere else.
    { fetch: () => import('../documents/editor/RichText') },
  ],
  developer: [PermissionCard, AutopilotView, AgentsView, DocumentsView, NotesView, ChangelogView],
} as const

type MainScreenProps = {
  readonly frame: Frame
  readonly project: Project
  readonly office: OfficeState
}

/** The place that the open project shows. One without a screen here shows the chat, see `placeShown`. */
export const MainScreen = ({ frame, project, office }: MainScreenProps): ReactNode => {
  const { view, place, focus, here: act, openAgent, openCard, openDoc, openNote, openPlace } = frame
  const { id: projectId } = project
  switch (place) {
    case 'home':
      return <BusinessHome key={projectId} {...{ frame, project, office }} />
    case 'board':
      if (view === 'developer') return <Board key={projectId} {...{ frame, project, office }} />
      return <SimpleBoard key={projectId} {...{ office, act }} onHome={() => openPlace('home')} />
    case 'autopilot': {
      const preview = (url: string): void => {
        frame.setPane('browser', true)
        raise('app:browser-open', url)
      }
      return (
        <AutopilotView
          key={projectId}
          {...{ office, act, projectId }}
          onOpenCard={openCard}
          onOpenAgent={openAgent}
          onPreview={preview}
        />
      )
    }
    case 'team':
      return (
        <TeamChatView
          {...{ project, office }}
          onOpenCard={openCard}
          onOpenNote={openNote}
          onOpenAgent={openAgent}
          focusChannel={focus.message}
        />
      )
    case 'checker':
      return <CheckerView key={projectId} {...{ office, act }} onOpenCard={openCard} onOpenDoc={openDoc} />
    case 'tools':
      return (
        <ToolsView
          key={projectId}
          {...{ projectId, office }}
          onConnect={() => frame.talkToIt("I'd like to connect: ")}
          onPlans={frame.openConnection}
        />
      )
    case 'docs':
      return (
        <DocumentsView
          key={projectId}
          {...{ office, act, projectId }}
          focus={focus.doc}
          onOpenCard={openCard}
        />
      )
    case 'notes':
      return <NotesView key={projectId} {...{ office, act }} focus={focus.note} onOpenCard={openCard} />
    case 'changelog':
      return <ChangelogView key={projectId} office={office} />
    case 'agents':
      return <AgentsView office={office} onOpenAgent={openAgent} onOpenBoard={() => openPlace('board')} />
    case 'chat':
      return <AgentChat {...{ frame, project, office }} />
    default:
      return place satisfies never
  }
}

const BusinessHome = ({ frame, project, office }: MainScreenProps) => {
  const openBoard = useStable(() => frame.openPlace('board'))
  return (
    <SimpleHome
      {...{ project, office }}
      act={frame.here}
      onTalk={frame.talkToLead}
      onOpenAgent={frame.openAgent}
      onConnection={frame.openConnection}
      onOpenBoard={openBoard}
      onOpenDoc={frame.openDoc}
      onSettings={openSpendingLimit}
    />
  )
}

const openSpendingLimit = (): void => raise('app:project-settings', { section: 'budget' })

const AgentChat = ({ frame, project, office }: MainScreenProps) => {
  const { agent, chatKey, drafts, scrolls, setPane, openSettings, openPlace } = frame
  const showPane = useStable((pane: string) => setPane(pane, true))
  const openHome = useStable(() => openPlace('home'))
  const settings = useStable(() => openSettings())
  if (!agent) return <main className="chat" />
  const onOpenHome = hasScreen(frame.view, 'home') ? openHome : undefined
  if (agent.hasLeft) {
    return (
      <FormerChat
        key={chatKey}
        {...{ agent, office, chatKey, scrolls, onOpenHome }}
        act={frame.here}
        onOpenAgent={frame.openAgent}
      />
    )
  }
  return (
    <Chat
      key={chatKey}
      {...{ agent, office, chatKey, drafts, scrolls }}
      act={frame.here}
      projectId={project.id}
      onUnsentChange={frame.noteUnsent}
      onOpenAgent={frame.openAgent}
      onShowPane={showPane}
      onSettings={settings}
      onOpenDoc={frame.openDoc}
      onOpenCard={frame.openCard}
      onOpenHome={onOpenHome}
    />
  )
}

const Board = ({ frame, project, office }: MainScreenProps) => {
  const { state, focus, here, openAgent, openNote, openCard, launchCloud } = frame
  const otherProjects = useSame<readonly OtherProject[]>(
    state.projects
      .filter(({ id }) => id !== project.id)
      .map(({ id, name }) => ({ id, name, board: state.offices[id]?.board ?? NO_CARDS })),
    (before, now) =>
      before.length === now.length &&
      before.every((other, place) => sameItems(Object.values(other), Object.values(now[place] ?? {}))),
  )
  const openOtherCard = useStable((projectId: string, cardId: string) => openCard(cardId, projectId))
  const launch = useStable((prompt: string) => launchCloud(project.id, prompt))
  return (
    <BoardView
      projectId={project.id}
      folder={project.folder}
      onFocused={frame.boardFocused}
      office={office}
      act={here}
      focusCardId={focus.cardId}
      focusSprintId={focus.sprintId}
      otherProjects={otherProjects}
      onOpenNote={openNote}
      onOpenAgent={openAgent}
      onCloud={launch}
      onOpenOtherCard={openOtherCard}
    />
  )
}

const NO_CARDS: OtherProject['board'] = []
