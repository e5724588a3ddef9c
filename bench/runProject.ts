/** A project with two hires and cards for them, and a model that plans and finishes whatever it is given. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeBoard } from '../src/main/files/project/boardFile'
import type { Office } from '../src/main/office/office'
import type { BoardCard } from '../src/shared/board/board'
import { card } from '../test/kit/card'
import type { ReceivedRequest } from '../test/kit/modelRequest'
import { type Act, slowly, tool } from '../test/kit/modelScript'

const AGENTS = { lead: 'orchestrator: true', ada: 'role: Writer', ben: 'role: Builder' }

export const makeProject = (folder: string, cards: readonly BoardCard[]): void => {
  const team = join(folder, '.halvo', 'agents')
  mkdirSync(team, { recursive: true })
  for (const [id, line] of Object.entries(AGENTS)) {
    writeFileSync(join(team, `${id}.md`), `---\nname: ${id}\n${line}\n---\n`)
  }
  writeBoard(folder, cards)
}

/** Cards in To do that share no words and no files, for the two hires in turn. */
export const workCards = (count: number, fields: Partial<BoardCard> = {}): readonly BoardCard[] =>
  Array.from({ length: count }, (_, order) => {
    const id = `work${order}`
    const description = `## Problem\n\nlacks${order}\n\n## Solution\n\nmake${order}\n\n## Done when\n\nhas${order}\n\n## Touches\n\n- ${id}.md`
    return card(id, { order, description, assignee: order % 2 ? 'ben' : 'ada', ...fields })
  })

/** Two cards at a time in the project's own folder, done without a review. */
export const workUnattended = (office: Office): void => {
  office.setSettings({
    ...office.settings,
    isolation: 'shared',
    reviewMode: 'off',
    parallel: 'manual',
    maxParallel: 2,
    autopilotCheckpoints: 'none',
  })
  office.ensureAreaNote = () => undefined
  // The Focused view would have its checker look at each card.
  office.reviewsFocused = () => false
}

export const planFor = (cardIds: readonly string[]) => ({
  phases: [
    {
      goal: 'All',
      budgetUsd: 100,
      cards: cardIds.map(cardId => ({ cardId, tag: 'auto', estimateUsd: 1 }) as const),
    },
  ],
})

export const planAndFinish = ({ text, tools, calls }: ReceivedRequest): readonly Act[] => {
  const planning = 'mcp__autopilot__autopilot_plan'
  if (tools.includes(planning)) return [tool(planning, planFor(text.match(/(?<=^- )work\d+(?=:)/gm) ?? []))]
  const isWork = !calls.length && /New task from|app restart/.test(text)
  return [isWork ? tool('mcp__workspace__finish_card', { status: 'done' }) : slowly('Done.', { every: 0 })]
}
