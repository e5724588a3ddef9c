/** The places of a project, and the mark that each carries. */
import type { ReactNode } from 'react'
import type { KeyAction } from '../../shared/app/keyActions'
import { isAgentDoc, isScratchpad } from '../../shared/documents/notes'
import { countNeeds } from '../../shared/planning/runWords'
import type { Place } from '../app/places/places'
import { standingsOf } from '../app/state/standings'
import { useSeenNotes } from '../documents/notes/seenNotes'
import { useUnread } from '../server/chat/unread'
import { Count } from '../ui/signs/Count'
import { Dot } from '../ui/signs/Dot'
import type { IconName } from '../ui/signs/Icon'
import { autopilotMark } from './autopilotMark'
import type { SidebarParts } from './Sidebar'

/**
 * The id is also the key under which useUrgentMarks and countsOf give their results, so a row
 * finds its mark and its number by it.
 */
type ProjectPlace = {
  readonly id: Place
  readonly label: string
  readonly icon: IconName
  readonly key: KeyAction
}

/**
 * placesOf only filters this list, so the order here is the order it returns. The entry with the
 * id team is the one that reads Chat.
 */
const PLACES: readonly ProjectPlace[] = [
  { id: 'board', label: 'Board', icon: 'board', key: 'viewBoard' },
  { id: 'autopilot', label: 'Autopilot', icon: 'autopilot', key: 'viewAutopilot' },
  { id: 'agents', label: 'Agents', icon: 'people', key: 'viewAgents' },
  { id: 'docs', label: 'Documents', icon: 'documents', key: 'viewDocs' },
  { id: 'notes', label: 'Scratchpads', icon: 'note', key: 'viewNotes' },
  { id: 'changelog', label: 'Changelog', icon: 'clock', key: 'viewChangelog' },
  { id: 'team', label: 'Chat', icon: 'chat', key: 'viewTeam' },
]

/** What a business has in the Focused view beside its people. */
export const FOCUSED_PLACES = [
  { id: 'docs', label: 'Finished work', icon: 'documents' },
  { id: 'tools', label: 'Tools', icon: 'plug' },
] as const

/** Those of a project. There is a team's chat only where there is a team. */
export const placesOf = ({ hasTeamChat }: Pick<SidebarParts, 'hasTeamChat'>): readonly ProjectPlace[] =>
  PLACES.filter(({ id }) => id !== 'team' || hasTeamChat)

/**
 * A place may be absent, or its value may be false or undefined. React draws nothing for any of
 * these, so callers can put the value in as it is.
 */
type Marks = Readonly<Partial<Record<Place, ReactNode>>>

/** What wants the person's attention, by place. */
export const useUrgentMarks = ({ project, office }: SidebarParts): Marks => {
  // The notes that count as changed by someone else. Their number becomes the mark at the
  // scratchpads.
  const { unread: changed } = useSeenNotes(project.id, office.notes)
  // A project need not be shared. The hook must still run on every draw, so it isn't put behind a
  // condition.
  const unread = useUnread().team(project.share?.teamId ?? '')
  // Goes before the state of the run: with 2 needs the place shows the number 2, and the dot is
  // considered only at 0.
  const needs = countNeeds(office.autopilot, office.board)
  // At 0 needs, live gives the ready dot and wait the one that asks for attention. Undefined
  // leaves the place without a mark.
  const run = autopilotMark(standingsOf(office))
  const scratchpads = `${changed.size} changed by someone else`
  // In the chat a mention outweighs the number: 5 unread messages show 5, but @ once one of them
  // mentions the person.
  return {
    autopilot:
      needs > 0 ? (
        <span data-tip={`Autopilot needs you: ${needs}`}>
          <Count wants="an answer">{needs}</Count>
          <span className="spoken">Waiting on you: {needs}</span>
        </span>
      ) : (
        run && (
          <Dot
            tone={run === 'live' ? 'ready' : 'needs'}
            label={run === 'live' ? 'Running' : 'Waiting on you'}
          />
        )
      ),
    notes: changed.size > 0 && (
      <span data-tip={scratchpads}>
        <Count wants="a look">{changed.size}</Count>
        <span className="spoken">changed by someone else</span>
      </span>
    ),
    team: unread.count > 0 && (
      <Count wants={unread.mentioned ? 'a look' : undefined}>{unread.mentioned ? '@' : unread.count}</Count>
    ),
  }
}

/** How much there is at each place. */
export const countsOf = ({ office }: SidebarParts): Readonly<Partial<Record<Place, number>>> => ({
  board: office.board.filter(({ column }) => column !== 'done').length,
  agents: office.tasks.filter(({ status }) => status === 'running').length,
  docs: office.notes.filter(isAgentDoc).length,
  notes: office.notes.filter(isScratchpad).length,
  changelog: office.changelogCount ?? office.changelog?.length ?? 0,
})
