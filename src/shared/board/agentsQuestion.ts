import { ASK_USER_TOOL, readQuestions } from '../chat/askUser'
import { type CardInput, isQuestion } from './board'

/** What a parked card's agent asked itself, so that only an answer helps; nothing when the app stopped it. */
export const agentsQuestion = ({
  reason,
  question,
  pending,
}: Pick<CardInput, 'reason' | 'question' | 'pending'>): string | undefined => {
  if (isQuestion({ reason })) return question
  if (pending?.toolName !== ASK_USER_TOOL) return undefined
  const questions = readQuestions(pending.input) ?? []
  return questions.map(asked => asked.question).join(' / ') || question
}
