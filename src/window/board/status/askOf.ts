import type { CardInput } from '../../../shared/board/board'
import { ASK_USER_TOOL, readQuestions } from '../../../shared/chat/askUser'
import { exactStep } from '../../../shared/permissions/stepExplain'
import { asksAboutWork, blockedCallText, blockedCommand } from '../../../shared/tasks/blockedCall'
import type { Task } from '../../../shared/tasks/tasks'

/** The step or the questions that a card stopped with, whose own card in the chat has gone, and the answers to them. */
export const askOf = (
  input: CardInput,
  task: Task | undefined,
): { readonly text?: string | undefined; readonly options: readonly string[] } => {
  const { reason, pending } = input
  const { blockedCall } = task ?? {}
  if (asksAboutWork(input, task)) return { options: [] }
  if (reason === 'destructive') return { text: blockedCall && blockedCallText(blockedCall), options: [] }
  if (!pending) return { options: [] }
  const questions = pending.toolName === ASK_USER_TOOL ? readQuestions(pending.input) : undefined
  if (!questions) {
    // The park keeps only the start of a long command, and Allow lets all of it run.
    const command = 'command' in pending.input ? blockedCommand(blockedCall) : undefined
    return { text: command ?? exactStep(pending), options: ['Allow', "Don't allow"] }
  }
  const labels = questions.map(({ options }) => options.map(({ label }) => label))
  const text = questions.map(({ question }, at) => [
    question,
    ...(labels[at] ?? []).map(label => `- ${label}`),
  ])
  return {
    text: text.map(lines => lines.join('\n')).join('\n\n'),
    options: labels.length === 1 ? labels.flat() : [],
  }
}
