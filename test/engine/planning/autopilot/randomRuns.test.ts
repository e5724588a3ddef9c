/**
 * Random plans, and all that can happen to them in a random order. After every step a live run has work that moves or
 * will, or says what it waits for; and it has started no card beyond the limit or beside one on the same file.
 */
import { expect, test } from 'vitest'
import { isStopPark } from '../../../../src/shared/tasks/budgetStops'
import { isUnderWay } from '../../../../src/shared/tasks/taskStates'
import { type HeldTeam, openHeldTeam, type Planned } from '../../../kit/heldTurns'

/**
 * RANDOM_RUNS sets how many seeds are tried, 12 if it isn't set. They begin at 1, because with
 * seed 0 the generator below would give nothing but zeros.
 */
const SEEDS = Array.from({ length: Number(process.env.RANDOM_RUNS ?? 12) }, (_, at) => at + 1)
/**
 * Ends the loop for a run that goes round in circles; the check of the status after it then fails
 * and prints the steps.
 */
const MOST_STEPS = 300

type Chance = ReturnType<typeof chanceFrom>

test.each(SEEDS)('a random run gets to its end: %i', async seed => {
  // One generator feeds the settings, the plan and the steps. A draw that is added or taken out
  // anywhere shifts those that follow, so a seed that failed before may then play out differently.
  const chance = chanceFrom(seed)
  // From 1 to 3.
  const limit = 1 + chance.below(3)
  const team = await openHeldTeam({
    maxParallel: limit,
    autopilotCheckpoints: chance.pick(['card', 'none', undefined] as const),
    autopilotNeeds: chance.pick(['decide', undefined] as const),
    fillIdle: chance.pick([{ autopilot: false }, undefined] as const),
    autoApproveTasks: true,
  })
  const { office } = team
  const steps: string[] = []
  const faults: string[] = []
  office.decideAsk = async () => chance.pick(['{"answer": "Yes"}', '']) ?? ''
  // Three of four reviews move the card to done. The fourth leaves it as it is, so that approval
  // by hand gets its turn too.
  office.reviewCard = async ({ id }) => (chance.below(4) ? office.moveCard(id, 'done') : undefined)
  const start = office.startScheduled.bind(office)
  // The checks stand before the real start, while the card isn't yet among those at work and can't
  // be taken for a neighbour of itself. The files of the cards that ride along count as well, as
  // one task edits them all.
  office.startScheduled = (card, now) => {
    const others = office.cardsAtWork().map(each => each.card)
    const files = [card, ...office.ridersOf(card)].flatMap(each => each.files ?? [])
    if (office.busyAgents().size >= limit) faults.push(`${card.id} started beyond the limit`)
    if (others.some(other => other.files?.some(file => files.includes(file))))
      faults.push(`${card.id} overlaps`)
    if (office.state.autopilot.status === 'paused') faults.push(`${card.id} started in a pause`)
    start(card, now)
  }

  await team.run(randomPhases(chance))
  // Checked after each step, not just at the end, and with the steps so far as the message: a
  // failure names the step that brought it about.
  while (team.status() !== 'finished' && steps.length < MOST_STEPS) {
    steps.push(await takeStep(team, chance))
    expect([...faults, ...faultsOf(team)], steps.join('\n')).toEqual([])
  }
  expect(team.status(), steps.join('\n')).toBe('finished')
  // Whatever is left has a reason of its own.
  const left = office.state.autopilot.summary?.skipped.filter(({ why }) =>
    /^(Not started|Still running)/.test(why),
  )
  expect(left, steps.join('\n')).toEqual([])
})

const randomPhases = (chance: Chance): readonly Record<string, Planned>[] => {
  const ids = Array.from({ length: 5 + chance.below(6) }, (_, at) => `c${at}`)
  const phases: Record<string, Planned>[] = [{}, {}, {}]
  for (const [at, id] of ids.entries()) {
    // Links may point into later phases, but never in a circle.
    const links = ids.slice(0, at).filter(() => !chance.below(6))
    // An earlier card becomes a link with a chance of one in six, so c3 may wait for any of c0 to
    // c2. The links go under `after` or `blockedBy`, so that those of the plan and those of the
    // board are both tried. Doubled entries in a list weigh double: ada gets half of the cards.
    Object.assign(chance.pick(phases) ?? {}, {
      [id]: {
        agent: chance.pick(['ada', 'ada', 'ben', 'cy']),
        difficulty: chance.pick(['light', 'light', 'hard']),
        files: chance.below(10) ? [`${chance.pick(['one', 'two'])}/${chance.below(3)}.md`] : [],
        tag: chance.below(12) ? 'auto' : 'needs-you',
        [chance.below(2) ? 'after' : 'blockedBy']: links,
        ...(!chance.below(12) && { blocked: 'Not yet' }),
      },
    })
  }
  // A card picks its phase by chance, so some phases may have got none; these are dropped.
  return phases.filter(cards => Object.keys(cards).length)
}

/** Does one thing that an agent or the person could do now, and says what. */
const takeStep = async (team: HeldTeam, chance: Chance): Promise<string> => {
  const { office } = team
  const { status, blockers = [], summary } = office.state.autopilot
  const open = office.openRunCards().map(({ card }) => card.id)
  // An empty id means that there is none. It gives the choices that need it the weight 0 below, so
  // they can't be drawn.
  const [id = '', other = ''] = [chance.pick(team.working()), chance.pick(open)]
  const blocker = chance.pick(blockers)
  const left = chance.pick(summary?.waiting ?? [])?.cardId
  const waitFor = async () => {
    // If `other` waits for this card already, parking the card on it would close a circle, so this
    // step does nothing.
    if (office.waitsOnCard(other, id)) return
    office.park(team.cardOf(id), team.taskOf(id), [other], { reason: 'Needs it', kind: 'parked' })
    await team.end(id)
  }
  // Does by hand what the clock would do: failures are no longer recent, the usage limit is reset
  // and the run looks for work again. `splice(0)` empties the list while it ends the planners, so
  // that none is ended twice.
  const letTimePass = async () => {
    office.changeEntries(() => ({ failedAt: undefined }))
    office.timers.delete('run retry')
    for (const { end } of team.planners.splice(0)) end()
    office.limitReset()
    office.pumpAutopilot()
  }
  // Weight, name and action. A weight of 12 puts a choice into the draw twelve times, which lets
  // work get done faster than it is upset. “pause” and “time passes” have a weight in any state,
  // so the draw is never empty.
  const choices: readonly (readonly [number, string, () => Promise<void>])[] = [
    [id ? 12 : 0, `finish ${id}`, () => team.end(id)],
    [id ? 1 : 0, `change approach ${id}`, () => team.end(id, 'Approach changed: all of it')],
    [id ? 2 : 0, `fail ${id}`, () => team.end(id, 'Error: no', false)],
    [id ? 3 : 0, `ask ${id}`, () => team.park(id)],
    [id ? 1 : 0, `limit ${id}`, () => team.park(id, { reason: 'usage-limit', question: 'Later.' })],
    [id ? 1 : 0, `stop ${id}`, () => team.act({ type: 'stop', agentId: team.taskOf(id).agentId })],
    [id && other ? 2 : 0, `${id} waits for ${other}`, waitFor],
    [other ? 1 : 0, `delete ${other}`, () => team.act({ type: 'card_delete', id: other })],
    [1, 'pause', () => team.act({ type: 'autopilot_pause' })],
    [3, 'time passes', letTimePass],
    [status === 'paused' ? 6 : 0, 'resume', () => team.act({ type: 'autopilot_resume' })],
    [status === 'checkpoint' ? 6 : 0, 'continue', () => team.act({ type: 'autopilot_continue' })],
    [status === 'checkpoint' ? 1 : 0, 'undo', () => team.act({ type: 'autopilot_undo' })],
    [
      blocker ? 4 : 0,
      `fix ${blocker?.id} ${blocker?.kind}`,
      () => fixIt(team, blocker?.cardId ?? '', blocker?.primary.fix),
    ],
    [blocker ? 1 : 0, `skip ${blocker?.id}`, () => team.fix(blocker?.cardId ?? '', 'skip')],
    [left ? 2 : 0, `mark ${left} done`, () => team.act({ type: 'blocker_done', cardId: left ?? '' })],
  ]
  const [, what, step] =
    chance.pick(choices.flatMap(choice => Array.from({ length: choice[0] }, () => choice))) ??
    expect.unreachable()
  await step()
  await team.settle()
  return `${what} → ${team.status()} [${team.working().join(' ')}]`
}

/**
 * “approve” is done by moving the card, as the person would on the board. Where a blocker offers
 * no fix, the card is skipped.
 */
const fixIt = (team: HeldTeam, id: string, fix: Parameters<HeldTeam['fix']>[1] = 'skip'): Promise<void> =>
  fix === 'approve' ? team.act({ type: 'card_move', id, column: 'done' }) : team.fix(id, fix, 'Yes')

const faultsOf = ({ office, working }: HeldTeam): readonly string[] => {
  // A run may call itself running without an agent at work if something will wake it: a retry, a
  // recheck, or a card whose stop for a limit or budget ends by itself. A run that waits must have
  // nobody working and name at least one card.
  const { status, summary } = office.state.autopilot
  const goesOn =
    working().length > 0 ||
    office.timers.has('run retry') ||
    office.rechecks.size > 0 ||
    office.board.list.some(
      ({ needsInput }) => needsInput && (needsInput.reason === 'usage-limit' || isStopPark(needsInput)),
    )
  const lost = office.state.tasks.list.filter(task => isUnderWay(task) && !office.cardForTask(task.id))
  return [
    ...(status === 'running' && !goesOn ? ['It says it runs, and nothing moves'] : []),
    ...(status === 'waiting' && (working().length || !summary?.waiting.length)
      ? ['It waits for nothing']
      : []),
    ...lost.map(({ title }) => `${title} has a task that its card doesn't know of`),
  ]
}

/** The same numbers for the same seed. */
function chanceFrom(seed: number) {
  // The product stays below 2^53, so it is exact as a JavaScript number and the row is the same
  // everywhere. For seed 1 the state starts at 7919, the first draw makes it 382258049, and
  // `below(3)` gives 2: that run has a limit of 3.
  let state = seed * 7919
  const below = (end: number): number => {
    state = (state * 48_271) % 2_147_483_647
    return state % end
  }
  return {
    below,
    // With an empty list the remainder would be NaN; taken by 1 it is 0, which finds nothing and
    // gives `undefined`. The draw is used up all the same.
    pick: <Thing>(things: readonly Thing[]): Thing | undefined => things[below(things.length || 1)],
  }
}
