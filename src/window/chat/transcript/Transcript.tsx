import type { ReactNode } from 'react'
import { useEffect, useMemo, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { ChatMessage } from '../../../shared/chat/chat'
import { useView } from '../../app/view'
import { useNow } from '../../ui/useNow'
import type { ChatPrefs, Drawing, MessageRules } from './drawing'
import { addTranscript } from './messagePlaces'
import type { Now } from './Turn'
import { Turn } from './Turn'
import type { TurnGroup } from './turnGroups'
import { groupTurns, turnKey } from './turnGroups'
import { TurnGroupView } from './TurnGroupView'
import type { StartsTurn } from './turns'
import { isOver, startOf } from './turns'
import './Transcript.css'

type TranscriptProps = MessageRules & {
  readonly agent: AgentInfo
  /** Oldest first. */
  readonly messages: readonly ChatMessage[]
  /** Reply text is streaming in. */
  readonly typing: boolean
  /** The element that shows this text. */
  readonly streaming: ReactNode
  readonly prefs: ChatPrefs
  /** Whether a message opens a turn although the person sent nothing. */
  readonly startsTurn?: StartsTurn
}

/** So many turns at the end are always drawn. They fill a window, and a long chat opens as fast as a short one. */
const ALWAYS = 8

/**
 * One agent's chat as a column of turns. What it is given keeps its identity while nothing in it changes, or every
 * turn on screen is drawn again.
 */
export const Transcript = ({
  agent,
  messages,
  typing,
  streaming,
  prefs,
  startsTurn,
  ...rules
}: TranscriptProps) => {
  const [grouping, setGrouping] = useState(() => groupTurns(messages, startsTurn))
  if (grouping.messages !== messages || grouping.startsTurn !== startsTurn) {
    setGrouping(groupTurns(messages, startsTurn, grouping))
  }
  const { groups } = grouping
  const always = lastGroups(groups, ALWAYS)
  const drawing = useDrawing(agent, prefs, rules)
  const today = new Date(useNow()).setHours(0, 0, 0, 0)
  const sought = useSoughtGroup(groups)
  const now: Now = { agent, typing, streaming }
  // A run that no message started has a turn of its own before it has said anything.
  const last = groups.at(-1)?.turns.at(-1)
  const { runStart, status } = agent
  const begun = last && status !== 'idle' && isOver(last, runStart) ? { runStart, items: [] } : undefined
  return (
    <div className="transcript">
      {groups.map((group, at) => {
        const earlier = groups[at - 1]?.turns.at(-1)
        return (
          <TurnGroupView
            key={group.key}
            group={group}
            drawing={drawing}
            before={earlier && startOf(earlier)}
            today={today}
            now={at === groups.length - 1 && !begun ? now : undefined}
            always={always.has(group) || group.key === sought}
          />
        )
      })}
      {begun && (
        <div className="turn-group">
          <Turn turn={begun} name={turnKey(begun, agent.id)} {...{ drawing, now }} />
        </div>
      )}
    </div>
  )
}

/** The groups that hold so many turns at the end of a chat. */
const lastGroups = (groups: readonly TurnGroup[], turns: number): ReadonlySet<TurnGroup> => {
  const last = new Set<TurnGroup>()
  let held = 0
  for (const group of groups.toReversed()) {
    if (held >= turns) break
    last.add(group)
    held += group.turns.length
  }
  return last
}

/** All that the turns are drawn with, as one object that changes only when a part of it does. */
const useDrawing = (agent: AgentInfo, prefs: ChatPrefs, rules: MessageRules): Drawing => {
  const view = useView()
  const { id, name, role, color, icon } = agent
  const { toolDisplay, rawSteps } = prefs
  const { renderUser, renderOther, cardKeys, filesChanged } = rules
  return useMemo(
    () => ({
      view,
      agent: { id, name, role, color, icon },
      prefs: { toolDisplay, rawSteps },
      renderUser,
      renderOther,
      cardKeys,
      filesChanged,
    }),
    [
      view,
      id,
      name,
      role,
      color,
      icon,
      toolDisplay,
      rawSteps,
      renderUser,
      renderOther,
      cardKeys,
      filesChanged,
    ],
  )
}

/** The group with the message that someone was last taken to. */
const useSoughtGroup = (groups: readonly TurnGroup[]): string | undefined => {
  const [sought, setSought] = useState<string>()
  useEffect(
    () =>
      addTranscript(messageId => {
        const group = groups.find(({ turns }) =>
          turns.some(({ head, items }) => head?.id === messageId || items.some(({ id }) => id === messageId)),
        )
        if (group) setSought(group.key)
      }),
    [groups],
  )
  return sought
}
