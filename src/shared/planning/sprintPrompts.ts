/** What the lead is asked at a sprint's two ends, and what the person reads when it starts. */
import type { View } from '../app/view'
import { cutText } from '../basics/cutText'
import { dollars } from '../basics/dollars'
import { plural } from '../basics/words'
import type { BoardCard } from '../board/board'
import { findTask, type Tasks } from '../tasks/taskStates'
import { cardsLeft, cardsOf, type Sprint, sprintSpend } from './sprints'

/**
 * Shared by trimLessons and the retro request, so the number the lead is told and the number kept
 * stay the same.
 */
const MOST_LESSONS = 15

/**
 * The value 'only here' is truthy, so it takes the same branch as true and just adds the sentence
 * about teammates' computers. The simple view leaves out how cards start and how many run at a
 * time.
 */
export const sprintStartedLine = (
  view: View,
  goal: string,
  byItself: boolean | 'only here',
  maxParallel: number,
): string => {
  const onlyHere =
    byItself === 'only here' ? " Your teammates' computers start none of it by themselves." : ''
  if (view === 'simple') {
    return `Goal started: ${goal}. The team works through the plan, and anything that needs you shows up under Needs you.${onlyHere}`
  }
  return byItself
    ? `Sprint started: ${goal}. Working the To do column, up to ${plural(maxParallel)} at a time.${onlyHere}`
    : `Sprint started: ${goal}. Cards start when you move them to Doing. Turn on "Auto-start future tasks" in project settings and the To do column runs by itself, ${maxParallel} at a time.`
}

/** Asks the lead to plan a sprint toward a goal, or to pick one. */
export const planPrompt = (goal = ''): string =>
  `${goal.trim() ? `Plan a sprint toward this goal: ${goal.trim()}.` : NO_GOAL}

1. Read the folder (README, docs, the board, notes) and the team (\`list_team\`), so that the plan fits what is actually there.
2. Break the goal into cards that one teammate can finish in one sitting. Each has a brief that stands by itself, and a "done when" that a reviewer can check without asking anyone.
3. Assign each card to the teammate best suited to it, or to a person when it needs one (\`list_team\` shows the project's people).
4. Suggest a reviewer for each card from the people's roles, or "agent" for the Reviewer agent. Leave it out when nobody fits: the project's default applies then, and I fix wrong guesses.
5. Estimate each card's cost in dollars and its time in minutes. Be honest: the retro compares them with what it took.
6. Note the order with \`after\`: the indexes of the cards in the plan that must be done first.
7. Call \`plan_sprint\` once. Don't start any of the work: I review the plan on the board and press Start sprint.`

/**
 * Takes the place of the goal line when the goal is empty or only spaces. It can stand below
 * planPrompt because that reads it when called, after the module has loaded.
 */
const NO_GOAL = `Plan a sprint.

Pick the goal yourself, from what you know about the project and what I asked for, and say it in one line.`

/**
 * Builds the prompt from the sprint's figures, a JSON record of each card, the instructions of the
 * agents concerned and the request itself, with a blank line between the parts.
 */
export const retroPrompt = (
  sprint: Sprint,
  board: readonly BoardCard[],
  tasks: Tasks,
  agents: readonly { readonly id: string; readonly name: string; readonly instructions: string }[],
): string => {
  const { goal, budgetUsd } = sprint
  const cards = cardsOf(sprint, board)
  // Counted from what is left: 5 cards with 2 not in the done column give 3 done.
  const done = cards.length - cardsLeft(sprint, cards)
  const records = cards.map(card => recordOf(card, tasks))
  // Keeps agents that a card of this sprint is assigned to, and those with "review" in their id,
  // since reviewers needn't be assignees. Other agents' instructions stay out of the prompt.
  const worked = agents.filter(
    ({ id }) => /review/i.test(id) || cards.some(({ assignee }) => assignee === id),
  )
  // A budget of 0 reads as 'none', just like an absent one.
  return [
    `The sprint "${goal}" is closed. Run its retro.`,
    `Budget: ${budgetUsd ? dollars(budgetUsd) : 'none'}; spent ${dollars(sprintSpend(sprint, cards))}. Cards: ${done} of ${cards.length} done.`,
    '## Cards',
    `\`\`\`json\n${JSON.stringify(records, undefined, 2)}\n\`\`\``,
    '## Current instructions of the agents who worked on it',
    ...worked.map(({ id, name, instructions }) => `### ${name} (id ${id})\n\n${instructions}`),
    RETRO_REQUEST,
    'I accept or decline each edit.',
  ].join('\n\n')
}

/** An agent's instructions with only the latest bullets of their Lessons section. */
export const trimLessons = (instructions: string, most = MOST_LESSONS): string => {
  const lines = instructions.split('\n')
  // Without a Lessons heading the instructions come back unchanged.
  const start = lines.findIndex(line => /^## Lessons\b/.test(line))
  if (start < 0) return instructions
  // The section ends at the next second-level heading, or at the end of the text when next is -1.
  // A "### " line doesn't end it.
  const next = lines.findIndex((line, at) => at > start && line.startsWith('## '))
  const isBullet = (line: string, at: number): boolean =>
    at > start && (next < 0 || at < next) && /^\s*[-*]\s+/.test(line)
  // The latest bullets are the last ones, because new lessons are added at the end. With 17
  // bullets and a limit of 15, the first two go.
  const kept = new Set(lines.filter(isBullet).slice(-most))
  // Only bullets inside the section can be removed; headings, plain lines and bullets elsewhere
  // stay where they are.
  return lines.filter((line, at) => !isBullet(line, at) || kept.has(line)).join('\n')
}

/**
 * Picks what the retro can learn from. Long texts are cut, so that one card can't crowd out the
 * rest of the prompt.
 */
const recordOf = (card: BoardCard, tasks: Tasks) => {
  const { title, assignee, column, blocked, doneWhen, estimate, actual, review, description } = card
  const result = findTask(tasks, card.taskId)?.result
  // Review notes sit in the description under this heading; everything from there on is taken.
  const notesAt = description.indexOf('## Review notes')
  // Fields that are undefined vanish when the record is written as JSON, so a card without a
  // result or notes just lacks them. A review that is still running has no outcome and is left
  // out.
  return {
    title,
    assignee,
    column,
    blocked,
    doneWhen,
    estimate,
    actual,
    reviewPasses: card.reviewPasses ?? 0,
    reviewFails: card.reviewFails ?? 0,
    lastReview:
      review && review.verdict !== 'running'
        ? { verdict: review.verdict, notes: cutText(review.notes, 800) }
        : undefined,
    result: result && cutText(result, 600),
    notes: notesAt < 0 ? undefined : cutText(description.slice(notesAt), 1500),
  }
}

/**
 * This text is filled in while the module loads, so MOST_LESSONS has to be declared above it.
 */
const RETRO_REQUEST = `Look for patterns: cards that failed review for the same reason, estimates that were far off, agents that kept missing context they needed, work that should have been split. Then call \`propose_retro\` once, with:
- \`summary\`: three or four sentences.
- \`wentWell\` and \`wentBadly\`: short bullets, specific to this sprint.
- \`agentEdits\`: only for agents whose instructions should change. Give each one's full new instructions, and keep everything that still holds. What this sprint taught goes in a "## Lessons" section at the end. Add to that section when it exists, and keep it to ${MOST_LESSONS} bullets at most by merging or dropping old ones. Leave out the agents that did fine.`
