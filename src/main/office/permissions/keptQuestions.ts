/** Questions that agents' chats waited with when the app ended. They show again as they were, and only an answer costs a turn. */
import { answeredPrompt } from '../../../shared/chat/turnNotes'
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
    this.state.keptQuestions = [...keptQuestions, ...waited].filter(({ request }) =>
      this.onTeam(request.agentId),
    )
    for (const question of this.state.keptQuestions) this.showKept(question)
  },

  showKept(this: Office, question: KeptQuestion): void {
    const { request, source, replyTo } = question
    const { id, agentId } = request
    this.permissions.set(id, {
      request,
      settle: answer => {
        this.state.keptQuestions = this.state.keptQuestions.filter(other => other !== question)
        this.saveLive()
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
