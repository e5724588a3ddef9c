/** Keeps the turns of a long chat in groups, so that a new message costs no more than in a short one. */
import type { ChatMessage } from '../../../shared/chat/chat'
import { sameItems } from '../../app/state/stable'
import type { StartsTurn, TranscriptTurn } from './turns'
import { toTurns } from './turns'

/** Some turns that follow each other. They are drawn, or left out while they are far from view, together. */
export type TurnGroup = { readonly key: string; readonly turns: readonly TranscriptTurn[] }

type Grouping = {
  readonly messages: readonly ChatMessage[]
  readonly startsTurn: StartsTurn | undefined
  readonly groups: readonly TurnGroup[]
}

/** How many turns a group holds at most. */
const SIZE = 6

/** A turn's name among the turns of a chat. Only the first can have neither a head nor a run. */
export const turnKey = ({ head, runStart }: TranscriptTurn, agentId: string): string =>
  head?.id ?? `${agentId}:t${runStart ?? 0}`

/** Groups that have the same turns as before stay the same objects; a turn never moves to another group. */
export const groupTurns = (
  messages: readonly ChatMessage[],
  startsTurn?: StartsTurn,
  before?: Grouping,
): Grouping => {
  const old = before?.groups ?? []
  const { kept, from } =
    before && before.startsTurn === startsTurn ? unchanged(before, messages) : { kept: 0, from: 0 }
  const known = old.slice(kept).flatMap(({ turns }) => turns)
  const groupOf = new Map(
    old
      .slice(kept)
      .flatMap(group => group.turns.flatMap(turn => endsOf(turn).map(id => [id, group] as const))),
  )
  const groups: { key: string; turns: TranscriptTurn[] }[] = []
  for (const turn of toTurns(messages.slice(from), startsTurn, known)) {
    // Older messages may give the first turn another beginning. It stays where it is drawn.
    const key = endsOf(turn)
      .map(id => groupOf.get(id))
      .find(Boolean)?.key
    const last = groups.at(-1)
    if (last && (key === undefined ? last.turns.length < SIZE : key === last.key)) last.turns.push(turn)
    else groups.push({ key: key ?? firstId(turn), turns: [turn] })
  }
  const same = new Map(old.slice(kept).map(group => [group.key, group]))
  const fresh = groups.map(group => {
    const earlier = same.get(group.key)
    return earlier && sameItems(earlier.turns, group.turns) ? earlier : group
  })
  return { messages, startsTurn, groups: [...old.slice(0, kept), ...fresh] }
}

const firstId = ({ head, items }: TranscriptTurn): string => (head ?? items[0])?.id ?? ''

const endsOf = (turn: TranscriptTurn): readonly string[] => [
  firstId(turn),
  turn.items.at(-1)?.id ?? firstId(turn),
]

/** How many groups no change has reached, and the message at which the next one begins. */
const unchanged = (
  { messages: old, groups }: Grouping,
  messages: readonly ChatMessage[],
): { readonly kept: number; readonly from: number } => {
  let same = 0
  while (same < old.length && old[same] === messages[same]) same++
  let kept = 0
  let from = 0
  for (const { turns } of groups) {
    const end = from + turns.reduce((sum, { head, items }) => sum + items.length + (head ? 1 : 0), 0)
    // A message that comes next may still belong to the last turn before it.
    if (end >= same) break
    from = end
    kept++
  }
  return { kept, from }
}
