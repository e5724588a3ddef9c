import type { BoardCard } from '../board/board'

/** How much of a question and of its answer a card keeps. */
export const LONGEST_ANSWER = 1000

/** What an agent is told of the questions that the owner has answered on a card; empty when there are none. */
export const ownerAnswersText = ({ ownerAnswers = [] }: Pick<BoardCard, 'ownerAnswers'>): string =>
  ownerAnswers.length
    ? [
        '## What the owner already told you on this job',
        ...ownerAnswers.map(({ question, answer }) => `- Asked: ${question}\n  Answer: ${answer}`),
        'These are answered: use them, and ask none of them again.',
      ].join('\n')
    : ''
