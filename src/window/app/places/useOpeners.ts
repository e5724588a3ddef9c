/** How the App shows what a screen asks for. Every function keeps its identity for the window's life. */
import { useCallback, useEffect, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { hasTeammates } from '../../../shared/board/people'
import type { OfficeAction } from '../../../shared/channels/actions'
import { openCard } from '../../board/cardOpen'
import { errorText } from '../../ui/format'
import { isFocusLost } from '../../ui/overlays/lostFocus'
import { raise } from '../appEvents'
import { api } from '../state/api'
import type { Place } from './places'
import { useStable } from '../state/stable'
import type { TeamChatRequest } from './teamChat'
import { teamChatProject } from './teamChat'
import type { Frame } from '../useFrame'

/** What the screens of notes, documents, cards and the team's chat open to. */
type FocusTargets = {
  /** Each request is a record of its own, so that the same can be asked again. */
  readonly note?: { readonly id: string } | undefined
  /** Without an id it is the list. */
  readonly doc?: { readonly id?: string }
  readonly cardId?: string
  readonly sprintId?: string
  readonly message?: Pick<TeamChatRequest, 'channelId' | 'messageId'> & { readonly nonce: Timestamp }
}

export type Openers = {
  readonly focus: FocusTargets
  /** Sends an action for the project that was open when it was handed out. */
  readonly here: (action: OfficeAction) => void
  readonly openAgent: (agentId: string) => void
  /** Shows another place of the open project. */
  readonly openPlace: (place: Place) => void
  /** The same by the person's hand: a note or card that was asked for earlier is forgotten. */
  readonly pickPlace: (place: Place) => void
  readonly openBoard: (at?: { readonly cardId?: string; readonly sprintId?: string }) => void
  /** The board has followed that, so that the same can be asked again. */
  readonly boardFocused: () => void
  /** Shows a card over the page; without a project's id it is one of the open project. */
  readonly openCard: (cardId: string, projectId?: string) => void
  readonly openDoc: (docId: string, projectId?: string) => void
  readonly openNote: (noteId: string, projectId?: string) => void
  readonly openTeamChat: (request: TeamChatRequest) => void
  /** Opens the chat with a line to begin with, below what the person has written there. */
  readonly talkToLead: (line?: string) => void
  readonly talkToIt: (line?: string) => void
  /** Has an agent work on a prompt in the cloud. */
  readonly launchCloud: (projectId: string, prompt: string) => void
}

type OpenersOf = Omit<Frame, keyof Openers>

export const useOpeners = (frame: OpenersOf): Openers => {
  const { act, project, office, lead, selectAgent, setPlace, openProject, noteMove, drafts } = frame
  const [focus, setFocus] = useState<FocusTargets>({})
  const aim = (targets: FocusTargets): void => setFocus(before => ({ ...before, ...targets }))

  // Not the latest project's, like the rest: a dialog that saves as it closes still means the project it was on.
  const projectId = project?.id
  const here = useCallback(
    (action: OfficeAction) => {
      if (projectId !== undefined) act(projectId, action)
    },
    [act, projectId],
  )
  const openPlace = useStable((place: Place) => {
    if (project) setPlace(project.id, place)
  })
  /** Their next words are for that agent, so they shouldn't go to the button that was pressed. */
  const openAgent = useStable((agentId: string) => {
    if (!project) return
    selectAgent(project.id, agentId)
    setTimeout(focusComposer, 50)
  })
  const talkTo = (agent: AgentInfo | undefined, line: string | undefined): void => {
    if (!project || !agent) return
    if (line) drafts.add(`${project.id}:${agent.id}`, line)
    openAgent(agent.id)
  }

  return {
    focus,
    openPlace,
    here,
    openAgent,
    pickPlace: useStable((place: Place) => {
      noteMove()
      aim({ cardId: undefined, doc: {}, note: undefined })
      openPlace(place)
    }),
    openBoard: useStable(({ cardId, sprintId } = {}) => {
      aim({ cardId, ...(sprintId && { sprintId }) })
      openPlace('board')
    }),
    boardFocused: useStable(() => aim({ cardId: undefined, sprintId: undefined })),
    openCard: useStable((cardId: string, projectId?: string) => openCard(cardId, projectId)),
    openDoc: useStable((docId: string, projectId = project?.id) => {
      aim({ doc: { id: docId } })
      if (projectId) setPlace(projectId, 'docs')
    }),
    openNote: useStable((noteId: string, projectId = project?.id) => {
      aim({ note: { id: noteId } })
      if (projectId) setPlace(projectId, 'notes')
    }),
    openTeamChat: useStable((request: TeamChatRequest) => {
      const { team, state } = frame
      const shared = team && hasTeammates(team) && teamChatProject(request, project, state.projects)
      if (!shared) return
      openProject(shared.id)
      setPlace(shared.id, 'team')
      const { channelId, messageId } = request
      aim({ message: { channelId, messageId, nonce: Date.now() } })
    }),
    talkToLead: useStable((line?: string) => talkTo(lead, line)),
    talkToIt: useStable((line?: string) =>
      talkTo(
        office?.agents.find(({ id, builtIn }) => id === 'it' && builtIn),
        line,
      ),
    ),
    launchCloud: useStable((projectId: string, prompt: string) => {
      // It opens a terminal of its own, which shows what went wrong there.
      api.launchCloud(projectId, prompt).catch((error: unknown) => raise('app:refused', errorText(error)))
    }),
  }
}

/** Puts the keyboard into the message box of the chat on screen. */
export const focusComposer = (): void =>
  document.querySelector<HTMLElement>('.composer textarea')?.focus({ preventScroll: true })

/** Puts the keyboard at the head of the page on screen, which says its name, unless it is within that page already. */
export const focusPage = (): void => {
  const head = document.querySelector<HTMLElement>('main h1') ?? document.querySelector('main')
  if (!head || document.activeElement?.closest('main')) return
  head.tabIndex = -1
  head.focus({ preventScroll: true })
}

/** For a card that goes when it is answered: whoever did that by the keyboard goes on from the head of the page. */
export const usePageAfterwards = (): void =>
  useEffect(
    () => () => {
      if (isFocusLost()) focusPage()
    },
    [],
  )

/** For what may go while it has the focus: whoever used it by the keyboard goes on in the message box. */
export const useComposerAfterwards = (): void =>
  useEffect(
    () => () => {
      if (document.activeElement === document.body) focusComposer()
    },
    [],
  )
