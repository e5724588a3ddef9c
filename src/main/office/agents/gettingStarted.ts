/**
 * How a hire of the Focused view gets started: the manager writes it a pack, and it lists what it needs. Its jobs wait
 * until that list is settled; `startAnswers.ts` has the way there.
 */
import type { StartItem, StartList } from '../../../shared/agents/agents'
import { isHire } from '../../../shared/agents/teamOrder'
import { cutText } from '../../../shared/basics/cutText'
import { MINUTE } from '../../../shared/basics/durations'
import { newId } from '../../../shared/basics/newId'
import { singleSpaced } from '../../../shared/basics/words'
import type { Note } from '../../../shared/documents/notes'
import { asksForSecret } from '../../../shared/focused/ownerOnly'
import { agentFileById } from '../../agents/agentFiles'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { Office } from '../office'
import { firstStartPrompt, MAX_ITEMS, packPrompt } from '../prompts/startPrompts'
import type { LiveAgent } from './liveAgent'

/** The longest that a hire's jobs wait for its pack and its list. */
const PENDING_MS = 30 * MINUTE
const LONGEST_ROW = 300
const PACK = ': getting started'

export const gettingStartedMethods = {
  /** Has a new hire get started, beginning with the manager's pack for it. */
  startHire(this: Office, agentId: string): void {
    const hire = this.onTeam(agentId)
    if (!this.drives() || !hire || !isHire(hire.config) || hire.info.start) return
    const createdAt = Date.now()
    this.startPending.set(agentId, createdAt)
    this.setStart(hire, { items: [], createdAt, preparing: true })
    this.limitPreparing(agentId)
    const instructions = agentFileById(this.folder, agentId)?.instructions ?? ''
    const prompt = packPrompt(hire.config, instructions, this.areaById(hire.config.area))
    this.askSilently(this.leadId, { prompt }, body => this.firstStartTurn(agentId, body))
  },

  /** Nothing is late while no plan answers: a hire that started then would never say what it needs. */
  limitPreparing(this: Office, agentId: string): void {
    this.setTimer(`start ${agentId}`, PENDING_MS, () => {
      if (!this.startPending.has(agentId)) return
      if (this.allPlansOut() || this.unreached.size) this.limitPreparing(agentId)
      else this.soon(() => this.endPreparing(agentId))
    })
  },

  /** The hire reads its pack, if the manager wrote one, and says what it needs. */
  firstStartTurn(this: Office, agentId: string, body: string | undefined): void {
    const hire = this.onTeam(agentId)
    if (!hire) return this.endPreparing(agentId)
    const pack = body ? this.savePack(hire, body) : undefined
    const prompt = firstStartPrompt(this.managerName(), pack)
    this.enqueueAndHear(hire, { prompt, source: 'system', purpose: 'onboarding' }, () =>
      this.endPreparing(agentId),
    )
  },

  /** Keeps a pack as the hire's document. The hire starts without one that can't be written. */
  savePack(this: Office, hire: LiveAgent, body: string): Note | undefined {
    const { id: ownerId, name, start } = hire.info
    const source = { kind: 'chat', agentId: this.leadId } as const
    try {
      const pack = this.saveNote({ title: name + PACK, body, kind: 'document', ownerId, source }, this.leadId)
      if (start?.preparing) this.setStart(hire, { ...start, packId: pack.id })
      const text = `${this.managerName()} wrote “${pack.title}” for you. It's in Finished work.`
      this.addMessage(ownerId, { kind: 'note', tone: 'info', text })
      return pack
    } catch (error) {
      console.error(`Couldn't save the starter pack of ${name}`, error)
      return undefined
    }
  },

  /** Takes the list that a hire sends. Nobody is ever asked for a secret. */
  takeStartList(this: Office, hire: LiveAgent, sent: readonly Pick<StartItem, 'kind' | 'text'>[]): ToolReply {
    const { id: agentId, start } = hire.info
    if (start && !start.preparing) {
      return refusal("You already sent your getting-started list. Carry on from the owner's answers.")
    }
    const items = sent
      .map(({ kind, text }): StartItem => ({
        id: newId(),
        kind,
        text: cutText(singleSpaced(text), LONGEST_ROW),
        state: 'waiting',
      }))
      .filter(({ text }) => text && !asksForSecret(text))
      .slice(0, MAX_ITEMS)
    const packId = this.notes.find(
      ({ kind, ownerId, createdBy, title }) =>
        kind === 'document' && ownerId === agentId && createdBy === this.leadId && title.endsWith(PACK),
    )?.id
    const now = Date.now()
    this.setStart(hire, { items, createdAt: now, packId, doneAt: items.length ? undefined : now })
    this.startPending.delete(agentId)
    this.managerFirstStart(hire)

    const dropped = sent.length - items.length
    const omitted = dropped ? ` (${dropped} left out: never ask for passwords, keys or codes)` : ''
    return {
      text: items.length
        ? `The owner sees your list now${omitted}. Their answers are added to your instructions. Your first job starts once they're done or the owner says to start anyway; until then you may read and prepare, nothing more.`
        : `Noted: you need nothing to start${omitted}. Your first job starts as soon as it's handed to you.`,
    }
  },

  /** The wait for a hire's list is over. One that never came counts as empty. */
  endPreparing(this: Office, agentId: string): void {
    this.startPending.delete(agentId)
    this.planSetupSoon()
    const hire = this.onTeam(agentId)
    if (!hire) return
    const { start } = hire.info
    if (start?.preparing) this.setStart(hire, { ...start, preparing: undefined, doneAt: Date.now() })
    this.releaseStart(hire)
  },

  setStart(this: Office, hire: LiveAgent, start: StartList): void {
    hire.info = { ...hire.info, start }
    this.saveAgent(hire.info.id, { start })
    this.emitAgent(hire)
  },

  /** Whether a hire's jobs wait until it has got started. */
  startHolds(this: Office, { info }: LiveAgent): boolean {
    return this.startPending.has(info.id) || isOpen(info.start)
  },

  releaseStart(this: Office, hire: LiveAgent): void {
    if (this.startHolds(hire)) return
    this.settleStartWaits(hire)
    if (!hire.running && hire.queue.length) void this.drain(hire)
  },

  /** Says once in a hire's chat why a job doesn't start yet. */
  noteStartWait(this: Office, { info }: LiveAgent, taskId: string): void {
    const task = this.taskById(taskId)
    if (!task || this.startWaitNoted.has(taskId)) return
    const until = isOpen(info.start)
      ? 'Getting started is done: answer the list above, or press Start work anyway'
      : `${info.name} has read the starter pack`
    const text = `“${task.title}” is next. It starts by itself once ${until}.`
    this.startWaitNoted.set(taskId, text)
    this.addMessage(info.id, { kind: 'note', tone: 'info', text })
  },

  /** Nobody is asked to do what is done. */
  settleStartWaits(this: Office, { info }: LiveAgent): void {
    const waits = new Map([...this.startWaitNoted].map(([taskId, text]) => [text, taskId]))
    if (!waits.size) return
    const outcome = info.start?.startedAnyway ? 'Started anyway' : 'Getting started is done'
    for (const message of this.messages.get(info.id)?.list ?? []) {
      const taskId = message.kind === 'note' && !message.needs && waits.get(message.text)
      if (!taskId) continue
      this.changeMessage(info.id, { ...message, needs: { taskId, outcome } })
    }
  },
}

const isOpen = (list: StartList | undefined): boolean => !!list?.items.length && !list.doneAt
