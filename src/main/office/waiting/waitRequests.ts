/** Waits that agents ask for: for their own card in the middle of its work, or for any card by its "Blocked by". */
import { isAre, itsTheyre } from '../../../shared/basics/words'
import { isActiveTask, isDraft } from '../../../shared/tasks/tasks'
import { failedItself } from '../../../shared/tasks/taskStates'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import { waitsAlready } from './agentAsks'

export const waitRequestsMethods = {
  /** An agent can't go on without other cards: its own waits for them, and the turn ends once the agent knows. */
  waitFor(this: Office, agent: LiveAgent, ids: readonly string[], reason: string): ToolReply {
    const work = this.turnWork(agent)
    if (!work) {
      return refusal(
        "wait_for is for a task on a card. In a chat, tell the user what you're waiting for instead.",
      )
    }
    const { card, task } = work
    if (this.hasParked(agent)) return waitsAlready(card)
    const named = this.cardIds(ids)
    const unknown = named.filter(id => !this.board.get(id))
    if (unknown.length) return refusal(`No card ${unknown.join(', ')}. Call board_list for the ids.`)
    if (named.includes(card.id)) return refusal(NOT_ITSELF)
    const on = this.unfinished(named)
    if (!on.length) return { text: `${this.titles(named)} ${isAre(named)} already done. Carry on.` }
    const endless = this.endlessWait(card.id, on)
    if (endless) return refusal(endless)

    this.park(card, task, on, { reason: reason.trim() || NO_REASON, kind: 'parked' })
    this.endTurnAfter(agent, 'wait_for')
    return {
      text: `Parked “${card.title}”. ${this.waitLabel(on)}. This turn ends now; you'll get a new one when ${itsTheyre(on)} done.`,
    }
  },

  /** Why a card's wait for others would never end, and what its agent is to do instead. */
  endlessWait(this: Office, cardId: string, on: readonly string[]): string | undefined {
    const cards = on.flatMap(id => this.board.get(id) ?? [])
    const riders = cards.flatMap(({ id, bundledWith }) => (bundledWith === cardId ? id : []))
    if (riders.length) {
      const [their, them] = riders.length === 1 ? ['its', 'it'] : ['their', 'them']
      return `${this.titles(riders)} ${isAre(riders)} part of this task: ${their} brief is in yours and ${their} files are yours. Don't wait; carry on and do ${them} here.`
    }
    const later = cards.find(({ id }) => this.waitsOnCard(id, cardId))
    if (later) {
      return `“${later.title}” can't be done before “${this.titleOf(cardId)}”: it comes after it. ${CARRY_ON}`
    }
    const idle = cards.find(card => this.orphaned(card))
    return idle && `“${idle.title}” isn't running, so nothing would end the wait. ${CARRY_ON}`
  },

  /** Has a card wait for others. Gives the problem when it can't. */
  waitCard(this: Office, cardId: string, ids: readonly string[], reason: string): string | undefined {
    const card = this.board.get(cardId)
    if (!card) return `No card ${cardId}.`
    const task = this.taskById(card.taskId)
    if (task && isActiveTask(task.status)) {
      return `“${card.title}” is ${task.status}; its agent can call wait_for itself.`
    }
    const named = this.cardIds(ids)
    const problem = this.blockerProblem(cardId, named)
    if (problem) return problem

    const withNamed = (before: readonly string[] = []): string[] => [...new Set([...before, ...named])]
    // A wait ends in a start, which nobody wants of work that is finished, stopped, or waits for the person.
    const goesOn = task?.status === 'waiting' || failedItself(task)
    const isParked = goesOn && card.column !== 'done'
    if (isParked && !this.unfinished(named).length) {
      return `${this.titles(named)} ${isAre(named)} already done.`
    }
    const saved = this.saveCard({ id: cardId, blockedBy: withNamed(card.blockedBy) })
    if (task && isDraft(task.status)) {
      this.updateTask(task, { after: withNamed(task.after) })
    } else if (task && isParked) {
      const { on, kind = 'parked' } = card.waiting ?? {}
      this.park(saved, task, this.unfinished(withNamed(on)), { reason: reason.trim() || NO_REASON, kind })
    }
    return undefined
  },

  /** Why a card can't be blocked by these cards and drafts. */
  blockerProblem(this: Office, cardId: string, ids: readonly string[]): string | undefined {
    const unknown = this.unknownWork(ids)
    if (unknown.length) return `No card ${unknown.join(', ')}.`
    if (ids.includes(cardId)) return NOT_ITSELF
    for (const id of ids) {
      const path = this.blockedPath(id, cardId)
      if (!path) continue
      const through = path.length > 2 ? ' (through other cards)' : ''
      return `That would make a loop: “${this.titleOf(id)}” already waits on “${this.titleOf(cardId)}”${through}. Remove one of the two first (unblock).`
    }
    return undefined
  },

  /** Takes cards off what a card waits for. With the last of them it goes on. */
  unblockCard(this: Office, cardId: string, ids: readonly string[]): void {
    const card = this.board.get(cardId)
    if (!card) return
    const gone = new Set(this.cardIds(ids))
    const rest = (before: readonly string[] = []): string[] => before.filter(id => !gone.has(id))
    const { waiting } = card
    const blockedBy = rest(card.blockedBy)
    const freed = this.saveCard({
      id: cardId,
      blockedBy: blockedBy.length ? blockedBy : undefined,
      ...(waiting && { waiting: this.waitOn(waiting, rest(waiting.on)) }),
    })
    this.replanWaits(card, freed)
    const task = this.taskById(card.taskId)
    if (task?.after) this.updateTask(task, { after: rest(task.after) })
    this.freeWaiting()
    this.pumpSoon()
  },

  /** Ids as agents give them, each once, with the card's own in the place of its task's. */
  cardIds(this: Office, ids: readonly string[]): readonly string[] {
    return [...new Set(ids.map(id => this.cardByAnyId(id)?.id ?? id))]
  },

  /** Those of the ids that name neither a card nor a draft. */
  unknownWork(this: Office, ids: readonly string[]): readonly string[] {
    return ids.filter(id => !this.board.get(id) && !this.draftById(id))
  },
}

const NO_REASON = 'Needs them first'
const NOT_ITSELF = "A card can't wait on itself."
const CARRY_ON =
  "Don't wait on it; carry on yourself, and call claim_files for any files you need beyond your Touches."
