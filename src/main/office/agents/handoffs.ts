/** An agent's work passes to a teammate's copy of that agent, or to another computer. No conversation goes with it. */
import { relative } from 'node:path'
import type { Handoff } from '../../../shared/agents/handoffs'
import { messageOf } from '../../../shared/basics/messageOf'
import { newId } from '../../../shared/basics/newId'
import { paragraphs } from '../../../shared/basics/words'
import type { FieldsOf } from '../../../shared/channels/actions'
import { handoffPath, readHandoff, writeHandoff } from '../../files/project/handoffFiles'
import { shareHandoff, switchToBranch } from '../../git/handoffs'
import { currentBranch } from '../../git/repository'
import type { Office } from '../office'
import { writeBrief } from './handoffBrief'

export const handoffsMethods = {
  /** How it goes, and how it ends, shows in the agent's chat. */
  async createHandoff(this: Office, { agentId, to, note, push }: FieldsOf<'handoff_create'>): Promise<void> {
    const { folder } = this
    const { name: agentName } = this.mustGet(agentId).info
    tell(this, agentId, 'Writing the handoff…')
    const card = this.board.list.findLast(({ assignee, column }) => assignee === agentId && column !== 'done')
    const messages = this.chatOf(agentId).list
    const outputs = this.state.outputs
      .filter(output => output.agentId === agentId)
      .map(({ path }) => relative(folder, path))
    try {
      const branch = await currentBranch(folder)
      const brief = await writeBrief({
        agentName,
        note,
        messages,
        outputs,
        branch,
        folder,
        ...this.sideQuestion(),
      })
      if (this.disposed) return
      const handoff: Handoff = {
        id: newId(),
        agentId,
        agentName,
        from: this.me,
        to: to.trim(),
        title: card?.title ?? `${agentName}'s work`,
        brief,
        branch,
        cardId: card?.id,
        status: 'open',
        createdAt: Date.now(),
      }
      this.saveHandoff(handoff)
      const saved = `Handoff saved in ${handoffPath(handoff.id)}. Commit and push it when you're ready.`
      if (push) {
        await shareHandoff(folder, handoff).catch((error: unknown) => {
          throw new Error(`${messageOf(error)} ${saved}`, { cause: error })
        })
      }
      const sent = `Handed off to ${handoff.to || 'the team'} and pushed. They'll see it after pulling.`
      tell(this, agentId, push ? sent : saved)
    } catch (error) {
      tell(this, agentId, `Couldn't hand off: ${messageOf(error)}`, 'error')
    }
  },

  /** Goes to the handoff's branch, and has this copy of its agent say where things stand. */
  async pickUpHandoff(this: Office, id: string): Promise<void> {
    const handoff = this.handoffs.find(known => known.id === id)
    if (handoff?.status !== 'open' || this.pickingUp.has(id)) return
    const { agentId, agentName, from, branch } = handoff
    // Only the handoff's file is committed with it, so a new agent's may not have come along.
    if (!this.onTeam(agentId)) {
      const why = `${agentName} isn't on your team. Ask ${from} to commit and push ${agentName}'s file, then pull.`
      return tell(this, this.leadId, `Couldn't pick up the handoff: ${why}`, 'error')
    }
    this.pickingUp.add(id)
    try {
      if (branch) await switchToBranch(this.folder, branch)
    } catch (error) {
      return tell(this, agentId, `Couldn't switch to ${branch}: ${messageOf(error)}`, 'error')
    } finally {
      this.pickingUp.delete(id)
    }
    const agent = this.onTeam(agentId)
    if (this.disposed || !agent) return
    // The branch has its own copy of the file, if any, and the person may have dismissed it meanwhile.
    const { status, pickedUpBy = 'someone else' } = readHandoff(this.folder, id) ?? handoff
    if (status !== 'open') return tell(this, agentId, `That handoff was already picked up by ${pickedUpBy}.`)
    try {
      this.saveHandoff({ ...handoff, status: 'picked-up', pickedUpBy: this.me })
    } catch (error) {
      return tell(this, agentId, `Couldn't pick up the handoff: ${messageOf(error)}`, 'error')
    }
    tell(this, agentId, `Picked up ${from}'s handoff${branch ? ` on ${branch}` : ''}.`)
    this.enqueue(agent, { prompt: pickUpPrompt(handoff), source: 'user' })
  },

  /** Writes a handoff, new or changed, and tells the window. */
  saveHandoff(this: Office, handoff: Handoff): void {
    writeHandoff(this.folder, handoff)
    const at = this.handoffs.findIndex(({ id }) => id === handoff.id)
    this.handoffs = at < 0 ? [handoff, ...this.handoffs] : this.handoffs.with(at, handoff)
    this.emit({ type: 'handoffs', handoffs: this.handoffs })
  },

  /** Every agent that has a conversation starts a fresh one, and its chat says why. */
  resetSessions(this: Office, reason: string): void {
    for (const [agentId, agent] of this.agents) {
      const saved = this.state.agents.get(agentId)
      if (!saved?.sessionId && !saved?.acp) continue
      agent.info = { ...agent.info, sessionId: undefined }
      this.saveAgent(agentId, { sessionId: undefined, promptHash: undefined, acp: undefined })
      this.emitAgent(agent)
      tell(this, agentId, reason)
    }
  },
}

const tell = (office: Office, agentId: string, text: string, tone: 'info' | 'error' = 'info'): void => {
  if (!office.disposed) office.addMessage(agentId, { kind: 'note', tone, text })
}

const pickUpPrompt = ({ from, branch, brief }: Handoff): string =>
  paragraphs(
    `[Handoff from ${from}] You continue work that ${from} started with their copy of you${branch ? ` on branch ${branch}` : ''}. Read the brief, check the current state of the files, and say in a few lines where things stand and what you will do next. Don't start changing things until I confirm.`,
    brief,
  )
