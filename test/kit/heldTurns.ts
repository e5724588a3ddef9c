/**
 * A lead and three hires whose turns go through the real queue, and last until the test ends them. No program runs, so
 * many orders of events can be tried quickly. A finished card is done at once, unless `reviews` are asked for.
 *
 *     const team = await openHeldTeam()
 *     await team.run([{ a: {}, b: { after: ['a'] } }, { c: { agent: 'ben' } }])   // two phases, planned and started
 *     expect(team.working()).toEqual(['a'])
 *     await team.end('a')
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect } from 'vitest'
import { setDevFlags } from '../../src/main/accounts/devFlags'
import type { Park, TurnResult } from '../../src/main/office/agents/liveAgent'
import type { PlanAnswer } from '../../src/main/office/planning/autopilot/planAnswers'
import { TurnInput } from '../../src/main/office/turns/claude/turnInput'
import { accountProblem } from '../../src/shared/accounts/apiErrors'
import type { ProjectSettings } from '../../src/shared/app/projectSettings'
import type { BoardCard } from '../../src/shared/board/board'
import type { BlockerFixKind } from '../../src/shared/planning/autopilot'
import { atEnd } from './cleanup'
import { scriptedModel } from './model'
import { type OpenedOffice, openOffice } from './office'
import { temporaryProject } from './project'
import { TEAM_FILES, teamOf } from './team'

export const THREE_HIRES = { ...TEAM_FILES, '.halvo/agents/cy.md': '---\nname: Cy\nrole: Tester\n---\n' }

/** A card with a whole brief and a file of its own, which is too hard to be bundled unless it says otherwise. */
export const fullCard = (id: string, fields: Partial<BoardCard> = {}): Partial<BoardCard> => ({
  id,
  title: id,
  problem: `Lacks ${id}.`,
  solution: `Do ${id}.`,
  doneWhen: `- ${id} stands`,
  files: [`${id}.md`],
  difficulty: 'hard',
  ...fields,
})

/** A card to plan: its own fields, and what the planner says of it. */
export type Planned = Partial<BoardCard> & {
  readonly agent?: string
  readonly after?: readonly string[]
  readonly tag?: 'auto' | 'needs-you'
}

type Phases = readonly Readonly<Record<string, Planned>>[]

export const planOf = (phases: Phases, budgetUsd = 10): PlanAnswer => ({
  phases: phases.map((cards, at) => ({
    goal: `Phase ${at + 1}`,
    budgetUsd,
    cards: Object.entries(cards).map(([cardId, { agent = 'ada', after, tag = 'auto' }]) => ({
      cardId,
      agent,
      after,
      tag,
      estimateUsd: 1,
    })),
  })),
})

/** Spending limits hold until the test ends. */
export const limitUsage = (): void => {
  setDevFlags({ unlimitedUsage: false })
  atEnd(() => void setDevFlags({ unlimitedUsage: true }))
}

export type HeldTeam = ReturnType<typeof holdTurns>

/** With `placeOf`, the project is opened by another path to its folder. */
export async function openHeldTeam(
  settings: Partial<ProjectSettings> = {},
  placeOf = (folder: string): string => folder,
): Promise<HeldTeam> {
  await scriptedModel() // Nothing asks it, but no turn begins without a connection.
  limitUsage()
  const { folder } = await temporaryProject({ files: THREE_HIRES, git: false })
  const team = holdTurns(await openOffice({ folder: placeOf(folder) }))
  team.set({
    isolation: 'shared',
    parallel: 'manual',
    maxParallel: 2,
    fillIdle: { autopilot: false },
    ...settings,
  })
  return team
}

export function holdTurns(opened: OpenedOffice) {
  const { office } = opened
  const team = teamOf(opened)
  /** By card: ends its turn. */
  const turns = new Map<string, (result: TurnResult) => void>()
  /** Every turn that began on a card. */
  const begun: { readonly cardId: string; readonly prompt: string }[] = []
  /** Each planner that was started, and what ends its session. */
  const planners: { prompt: string; planning: Parameters<typeof office.runPlanner>[0]; end: () => void }[] =
    []

  /** What the account said last, if it took no work then. It takes no other turn either. */
  let refusal: TurnResult | undefined

  office.ensureAreaNote = () => undefined
  office.endingAsk = async () => ''
  office.splitAsk = async () => ''
  office.reviewCard = async ({ id }) => office.moveCard(id, 'done')
  office.runPlanner = (planning, prompt) =>
    new Promise(resolve => planners.push({ prompt, planning, end: () => resolve(undefined) }))
  office.runTurn = async (agent, _prompt, item) => {
    const cardId = office.cardForTask(item.taskId)?.id
    if (!cardId) return refusal ?? { ok: true, text: 'Noted.' }
    const signal = agent.abort?.signal
    agent.turn = await office.newTurn(agent, item, new TurnInput('', item))
    begun.push({ cardId, prompt: item.prompt })
    try {
      signal?.throwIfAborted()
      return await new Promise((resolve, reject) => {
        turns.set(cardId, resolve)
        signal?.addEventListener('abort', reject)
      })
    } finally {
      turns.delete(cardId)
      office.recordTurn(agent, agent.turn)
      agent.turn = undefined
    }
  }

  /** Waits until everything stands still but for the held turns. */
  const settle = async (): Promise<void> => {
    const isStill = (): boolean =>
      !office.due.size &&
      !office.preparing.size &&
      [...office.agents.values()].filter(({ running }) => running).length === turns.size
    for (let still = 0; still < 3; still = isStill() ? still + 1 : 0) await nextTurn()
  }
  const agentAt = (cardId: string) => office.mustGet(team.taskOf(cardId).agentId)
  const end = async (cardId: string, text = 'Done.', ok = true): Promise<void> => {
    const endTurn = turns.get(cardId) ?? expect.unreachable(`${cardId} is in no turn`)
    refusal = !ok && accountProblem(text) ? { ok, text } : undefined
    endTurn({ ok, text })
    await settle()
  }
  const act = async (...actions: readonly Parameters<typeof office.act>[0][]): Promise<void> => {
    for (const action of actions) office.act(action)
    await settle()
  }
  const add = (cards: Readonly<Record<string, Planned>>): void => {
    for (const [id, { agent: _, after: __, tag: ___, ...fields }] of Object.entries(cards)) {
      office.saveCard(fullCard(id, fields))
      office.saveCard({ id, ...fields })
    }
  }
  /** Puts cards on the board and has them planned. */
  const plan = async (phases: Phases, more: Partial<PlanAnswer> = {}): Promise<void> => {
    for (const cards of phases) add(cards)
    await act({ type: 'autopilot_start' })
    expect(office.takePlan(office.planner, { ...planOf(phases), ...more })).not.toHaveProperty('isError')
    await settle()
  }

  return {
    ...team,
    begun,
    planners,
    settle,
    act,
    add,
    plan,
    end,
    run: async (phases: Phases): Promise<void> => {
      await plan(phases)
      await act({ type: 'autopilot_run' })
    },
    /** The cards that are in a turn. */
    working: (): readonly string[] => [...turns.keys()].toSorted(),
    status: () => office.state.autopilot.status,
    entryOf: (cardId: string) => office.state.autopilot.plan.find(entry => entry.cardId === cardId),
    /** Each as "<id> <kind>". */
    blockers: (): readonly string[] =>
      office.state.autopilot.blockers?.map(({ id, cardId, kind }) => `${cardId ?? id} ${kind}`) ?? [],
    fix: (cardId: string, fix: BlockerFixKind, answer?: string): Promise<void> =>
      act({ type: 'autopilot_fix', blockerId: `card:${cardId}`, fix, answer }),
    /** Ends a card's turn with a stop for the person. */
    park: (cardId: string, park: Park = { reason: 'asked', question: 'Soup?' }): Promise<void> => {
      agentAt(cardId).pendingPark = park
      return end(cardId)
    },
    /** A card's turn has used something, which is charged at its end. */
    use: (cardId: string, usd: number): void => {
      const usage = { input_tokens: (usd / 2) * 1_000_000 }
      const message = { id: `${cardId} ${usd}`, model: 'claude-sonnet-5-5', usage }
      agentAt(cardId).turn?.meter?.observe({ type: 'assistant', message })
    },
    /** A card's turn costs something. */
    spend: (cardId: string, usd: number): void =>
      office.charge(agentAt(cardId), usd, { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }),
    agentAt,
  }
}

/** The same project after a quit. */
export async function restart({ reopen }: HeldTeam): Promise<HeldTeam> {
  const again = holdTurns(await reopen())
  await again.settle()
  return again
}
