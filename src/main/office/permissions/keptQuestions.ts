/** Questions that agents' chats waited with when the app ended. They show again as they were, and only an answer costs a turn. */
import { answeredPrompt } from '../../../shared/chat/turnNotes'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import type { Office } from '../office'
import type { KeptQuestion } from '../state/projectState'

export const keptQuestionsMethods = {
  /** At opening: a turn that only waited for the person's answer goes on with that. */
  keepQuestions(this: Office): void {
    const { inFlight, keptQuestions } = this.state
    const waited = inFlight.flatMap(({ asks, source, replyTo, isStopped }) =>
      asks && !isStopped ? { request: asks, source, replyTo } : [],
    )
    this.state.inFlight = inFlight.filter(({ asks, isStopped }) => !asks || isStopped)
    const all: readonly KeptQuestion[] = [...keptQuestions, ...waited]
    this.state.keptQuestions = all.flatMap(({ wasHidden, ...question }) => {
      const { agentId } = question.request
      const isOpen = this.onTeam(agentId) && !(wasHidden && this.isPast(question.request))
      return isOpen ? [question] : []
    })
    for (const question of this.state.keptQuestions) this.showKept(question)
  },

  /** Whether the person has told its agent something else since, or begun its chat anew. */
  isPast(this: Office, { agentId, at }: PermissionRequest): boolean {
    const { list } = this.chatOf(agentId)
    return !list.length || list.some(message => message.kind === 'user' && message.at > at)
  },

  showKept(this: Office, question: KeptQuestion): void {
    const { request, source, replyTo } = question
    const { id, agentId } = request
    this.permissions.set(id, {
      request,
      settle: answer => {
        this.state.keptQuestions = this.state.keptQuestions.filter(other => other !== question)
        this.saveLive()
        this.persist()
        const agent = this.onTeam(agentId)
        if (agent && answer)
          this.enqueueNext(agent, { prompt: answeredPrompt(answer.answers), source, replyTo })
      },
    })
    const agent = this.mustGet(agentId)
    agent.info = { ...agent.info, status: 'needs_you' }
  },

  /** Whether no turn waits for a question's answer yet. */
  isKept(this: Office, requestId: string): boolean {
    return this.state.keptQuestions.some(({ request }) => request.id === requestId)
  },
}
