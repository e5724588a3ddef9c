/*
 * Checks how an office limits what work may cost: the project's budgets per day and per task, and
 * a team's monthly caps. countSpend and setTeamSpend move the amounts, budgetStop says whether and
 * why work is stopped, and turnCap gives what one turn may still spend. Clock, developer flags,
 * view and connection are set anew before each test, and many tests change them midway. Some tests
 * follow a stop further, through queues, parked cards, restarts and the events for the window. The
 * last two look at token counts and at the model for the lead's sessions.
 */
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { saveConfig } from '../../../src/main/accounts/connection'
import { openDevFlags, setDevFlags } from '../../../src/main/accounts/devFlags'
import { setAppView } from '../../../src/main/basics/appView'
import type { TurnResult } from '../../../src/main/office/agents/liveAgent'
import type { Office } from '../../../src/main/office/office'
import { plainTurnError } from '../../../src/shared/chat/turnErrors'
import { needsYouItems } from '../../../src/shared/focused/needs/list'
import type { WorkspaceRules } from '../../../src/shared/server/teamServer'
import { officeWaitsFor } from '../../../src/shared/standing/projectNeeds'
import type { Task } from '../../../src/shared/tasks/tasks'
import { card } from '../../kit/card'
import { scriptedModel } from '../../kit/model'
import { type OpenedOffice, openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'

/**
 * Months count from zero, so this is 31 March 2025 at noon. One DAY later it is 1 April, which
 * changes the day and the month at once.
 */
const NOON = new Date(2025, 2, 31, 12).getTime()
const DAY = 86_400_000

beforeEach(() => {
  // Date alone is faked and stands still at noon. Timers keep running, so queues and waitFor go on
  // as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: NOON })
  setDevFlags({ unlimitedUsage: false })
  setAppView('developer')
  // On an API key the daily budget counts in both views. On a plan it depends on the view, so
  // tests that need a stop start from here.
  saveConfig({ method: 'apiKey' })
})

/**
 * Rules without any monthly cap. Tests spread their own caps or models over them.
 */
const RULES: WorkspaceRules = {
  teamId: 'team',
  denyRules: [],
  maxPermissionMode: 'bypassPermissions',
  allowedModels: [],
  requireChecks: false,
  allowCodrive: false,
}

/**
 * Opens a lead and one more agent, Ann, so that tests can tell the chat of the lead from somebody
 * else's. It also gives reopen and the events, which open leaves out.
 */
const openTeam = async (): Promise<OpenedOffice> => {
  const files = {
    '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\n',
    '.halvo/agents/ann.md': '---\nname: Ann\n---\n',
  }
  return openOffice(await temporaryProject({ files }))
}

/**
 * Gives an office with $10 a day and $5 a task, the sums that the tests below count with.
 */
const open = async (rules: Partial<WorkspaceRules> = {}): Promise<Office> => {
  const { office } = await openTeam()
  setBudget(office, 10)
  office.setWorkspaceRules({ ...RULES, ...rules })
  return office
}

/**
 * Replaces the budget and keeps the other settings. Callers that give no sum per task get 5.
 */
const setBudget = (office: Office, dailyUsd: number, perTaskUsd = 5): void =>
  office.setSettings({ ...office.settings, budget: { dailyUsd, perTaskUsd } })

/**
 * Messages without a text, such as those that show a task, drop out of the list.
 */
const textsOf = (office: Office): readonly string[] =>
  office.chatOf(office.leadId).list.flatMap(message => ('text' in message ? message.text : []))

test('the daily budget stops work when it is reached, until the next day', async () => {
  const office = await open()
  // 9.99 leaves one cent and work goes on. The next cent makes it exactly 10, so the stop comes
  // when the budget is reached, not when it is passed.
  office.countSpend(9.99)
  expect(office.budgetStop()).toBeUndefined()
  office.countSpend(0.01)
  expect(office.budgetStop()).toEqual({
    key: 'day:2025-03-31',
    text: "Paused: today's $10.00 budget is used. Raise it in project settings or wait until tomorrow.",
    short: "Today's budget is used",
  })
  // The simple view names no sum and no setting. The key stays the same, as it is the same stop in
  // other words.
  setAppView('simple')
  expect(office.budgetStop()).toEqual({
    key: 'day:2025-03-31',
    text: 'Paused: the team has done enough for today. It carries on tomorrow.',
    short: 'Done for today',
  })
  expect(office.snapshot()).toMatchObject({ spendToday: 10, dailyBudget: 10 })
  expect(office.settingsFacts().budget).toEqual({ perTaskUsd: 5, dailyUsd: 10 })
  // The settings still hold 10 and 5, but the flag hides the daily budget and reports 0 for a
  // task, which stands for no limit.
  setDevFlags({ unlimitedUsage: true })
  expect(office.snapshot().dailyBudget).toBeUndefined()
  expect(office.settingsFacts().budget).toEqual({ perTaskUsd: 0 })
  setDevFlags({ unlimitedUsage: false })
  // A plan costs the same however much is done.
  saveConfig({ method: 'claude' })
  expect(office.budgetStop()).toBeUndefined()
  expect(office.snapshot().dailyBudget).toBeUndefined()

  // The connection is still the plan. In the developer view the daily budget counts even so, while
  // in the simple view it just didn't.
  setAppView('developer')
  expect(office.budgetStop()).toBeDefined()
  // Spending belongs to its day, so the next day begins with nothing spent.
  vi.setSystemTime(NOON + DAY)
  expect(office.budgetStop()).toBeUndefined()
  office.countSpend(100)
  // A daily budget of 0 means no limit, so even 100 spent stops nothing.
  setBudget(office, 0)
  expect(office.budgetStop()).toBeUndefined()
})

test('each budget stop is told once, also over a restart', async () => {
  const opened = await openTeam()
  setBudget(opened.office, 10)
  opened.office.countSpend(10)
  const agents = ['lead', 'ann']
  // Both messages run into the stop, which leaves one note in each of the two chats.
  for (const agentId of agents) opened.office.act({ type: 'send', agentId, text: 'Hello?' })
  const told = ({ office }: OpenedOffice): number =>
    agents.flatMap(id => office.chatOf(id).list).filter(({ kind }) => kind === 'note').length
  await vi.waitFor(() => expect(told(opened)).toBe(2))
  const again = await opened.reopen()
  // The waiting messages are tried again after the restart. Waiting for Ann's pause proves that
  // her message met the stop once more; otherwise the count of 2 could be read before anything had
  // a chance to be told.
  await vi.waitFor(() => expect(again.office.mustGet('ann').pausedForBudget).toBe(true))
  expect([told(again), again.events.filter(({ type }) => type === 'attention')]).toEqual([2, []])
  // A new message from the person is answered with a fresh note, which makes three.
  again.office.act({ type: 'send', agentId: 'ann', text: 'Still there?' })
  await vi.waitFor(() => expect(told(again)).toBe(3))
})

test('the daily budget holds beside a subscription while an API key is billed for some of the work', async () => {
  const office = await open()
  office.countSpend(10)
  setAppView('simple')
  const plans = vi.spyOn(office, 'planStatesNow')
  vi.spyOn(office, 'workers').mockReturnValue(['ann', 'ben'])
  // The machine is given plenty of room, so the number follows from the two workers and from who
  // is billed.
  const atOnce = (): number => office.parallelNow({ cpus: 8, freeMemGb: 64 }).n
  // One billed runtime is enough: the $10 spent stops work, and one worker at a time is the limit
  // although there are two.
  plans.mockReturnValue([{ runtime: 'claude', billed: true }, { runtime: 'codex' }])
  expect([office.budgetStop() !== undefined, atOnce()]).toEqual([true, 1])
  // With nobody billed the same $10 stops nothing, and both workers may run.
  plans.mockReturnValue([{ runtime: 'codex' }])
  expect([office.budgetStop() !== undefined, atOnce()]).toEqual([false, 2])
})

test('a team’s monthly budgets warn once and then stop all work', async () => {
  const office = await open({ personMonthlyUsd: 50, projectMonthlyUsd: 100 })
  // 80% of 50 is 40. At 39 nothing is said, at 40 the warning comes, and at 45 it isn't repeated.
  // The project stays at 10 of its 100, far from a warning.
  for (const person of [39, 40, 45]) office.setTeamSpend({ person, project: 10 })
  expect(textsOf(office)).toEqual(["You've used 80% of your $50.00 monthly team budget ($40.00)."])
  expect(office.budgetStop()).toBeUndefined()

  // Both caps are reached here, and the person's own is the one that is named.
  office.setTeamSpend({ person: 50, project: 100 })
  expect(office.budgetStop()).toEqual({
    key: 'person:2025-03',
    text: "Paused: you've used your $50.00 monthly budget for this team. A team admin can raise it in Workspace rules; it resets next month.",
    short: 'Your monthly budget is used',
  })
  // With the person back at 1 of 50, the project's cap shows as the reason.
  office.setTeamSpend({ person: 1, project: 100 })
  expect(office.budgetStop()?.key).toBe('project:2025-03')
  // Null means no cap, but 0 is a cap that is reached with nothing spent. This differs from the
  // project's daily budget, where 0 means no limit.
  office.setWorkspaceRules({ ...RULES, personMonthlyUsd: null, projectMonthlyUsd: 0 })
  office.setTeamSpend({ person: 0, project: 0 })
  expect(office.budgetStop()?.key).toBe('project:2025-03')
})

test('what a team’s budget stops needs nobody’s word, and the owner of a business reads when it goes on', async () => {
  const office = await open({ personMonthlyUsd: 50 })
  setAppView('simple')
  office.setTeamSpend({ person: 49, project: 49 })
  // Read anew at each call, as the text changes with the stop.
  const question = (): string => office.budgetStop()?.text ?? ''
  // Parks a card with the stop as it is now, and gives how many things need the person, what the
  // project says it waits for, and what the person has spent in the team.
  const standing = () => {
    const stopped = card('menu', {
      column: 'doing',
      needsInput: { reason: 'budget', question: question(), since: 1 },
    })
    const shown = { ...office.snapshot(), board: [stopped] }
    return [needsYouItems(shown).length, officeWaitsFor(shown), office.limits().teamBudget?.person]
  }
  // At 49 of 50 no stop is in force, so a card parked for its budget still counts as something for
  // the person to answer.
  expect(standing()).toEqual([1, undefined, 49])
  // The team server may be out of reach.
  office.countTeamSpend(1)
  // The office has added 1 to the 49 by itself, without a new sum from the server. That reaches
  // the cap of 50, and the card no longer asks for the person.
  const words = "this month's team budget is used. Work goes on next month, or once a team admin raises it."
  expect(standing()).toEqual([0, `Paused: ${words}`, 50])
  // The same words stand after "Paused:" in one place and open a sentence in the other, so
  // capitals are left out of the comparison.
  expect(plainTurnError(question())?.sentence.toLowerCase()).toBe(words.toLowerCase())
})

test('a team’s caps hold beside unlimited usage, unless the person has switched that on themselves', async () => {
  const office = await open({ personMonthlyUsd: 50 })
  office.setTeamSpend({ person: 49, project: 49 })
  const file = join(await temporaryFolder(), 'dev-flags.json')
  // The file doesn't exist yet, so no flag in it comes from the person, and the team's caps hold.
  openDevFlags(file)
  // 50 less 49 leaves 1 for the turn, which is below the 5 for a task and the 10 for the day.
  expect([office.turnCap().capUsd, office.budgetStop()]).toEqual([1, undefined])
  office.setTeamSpend({ person: 50, project: 50 })
  expect(office.budgetStop()?.key).toBe('person:2025-03')
  expect(office.snapshot().teamBudget).toMatchObject({ personCap: 50 })
  setDevFlags({ unlimitedUsage: true })
  // Opened again, the file now gives the flag back as a choice that the person saved. With it the
  // cap for the turn, the stop and the team's budget in the snapshot are gone.
  openDevFlags(file)
  expect([office.turnCap().capUsd, office.budgetStop(), office.snapshot().teamBudget]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
})

// Each row gives the caps, the task and the cap that is expected, with $10 left of the day. The
// smallest limit that applies wins. After a renewal at 5, a cost of 8 counts as 3, which leaves 2
// of 5. With 4.999 spent a tenth of a cent is left, and that is raised to a whole one.
test.each<[string, { perTurn?: number; perTask: number; task?: Partial<Task> }, number | undefined]>([
  ['what is left for the task', { perTask: 5, task: { costUsd: 3 } }, 2],
  ['what is left since its budget was renewed', { perTask: 5, task: { costUsd: 8, budgetFrom: 5 } }, 2],
  ['a cent, when nearly nothing is left', { perTask: 5, task: { costUsd: 4.999 } }, 0.01],
  ['the cap of every turn, when that is less', { perTurn: 2, perTask: 5, task: { costUsd: 2 } }, 2],
  ['the cap of every turn, in a chat', { perTurn: 2, perTask: 1 }, 2],
  ['what is left of the day, without either', { perTask: 0, task: { costUsd: 3 } }, 10],
  ['what is left of the day, when that is less', { perTask: 12, task: {} }, 10],
])('a turn may spend %s', async (_, { perTurn, perTask, task }, cap) => {
  const office = await open()
  setBudget(office, 10, perTask)
  // The cap per turn is left out of the connection altogether when the row has none.
  saveConfig({ method: 'apiKey', ...(perTurn && { maxTurnUsd: perTurn }) })
  const facts = { id: 't', agentId: 'lead', title: 't', brief: '', status: 'running' } as const
  // A row without a task stands for a chat: nothing is stored and the item names no task, so the
  // sum per task doesn't apply. That is how a cap of 2 can exceed a task budget of 1.
  if (task) office.state.tasks.put({ ...facts, createdAt: 1, updatedAt: 1, ...task })
  const item = { prompt: 'Go on', source: 'task', ...(task && { taskId: 't' }) } as const
  expect(office.turnCap(item).capUsd).toBe(cap)
  setDevFlags({ unlimitedUsage: true })
  expect(office.turnCap(item).capUsd).toBeUndefined()
})

test('work that a budget stopped goes on once it is raised', async () => {
  await scriptedModel() // Without a connection no turn starts.
  const office = await open()
  const ran: string[] = []
  // Stands in for the turn itself, so a prompt appears in the list only once the budget has let it
  // through.
  office.runWithContext = async (_agent, { prompt }): Promise<TurnResult> => {
    ran.push(prompt)
    return { ok: true, text: 'Done.' }
  }
  const answered: string[] = []
  // Answers are noted instead of carried out. The cards therefore stay parked, and the same card
  // can show up again further down.
  office.answerCard = (id, answer) => void answered.push(`${id}: ${answer}`)
  office.countSpend(10)
  const lead = office.mustGet('lead')
  for (const prompt of ['Hello', 'Anybody there?']) {
    office.enqueue(lead, { prompt, source: 'user' })
    // The second message is sent after the first has been turned down, so the two meet the stop
    // one after the other. Both stay in the queue.
    await vi.waitFor(() => expect(lead.running).toBe(false))
  }
  const stop = office.budgetStop()?.text ?? ''
  expect(textsOf(office)).toEqual([stop, stop])
  // Whoever writes to somebody else may not have read that.
  const ann = office.mustGet('ann')
  office.enqueue(ann, { prompt: 'Hello, Ann', source: 'user' })
  await vi.waitFor(() => expect(ann.running).toBe(false))
  expect(office.chatOf('ann').list).toMatchObject([{ text: stop }])
  // Ann's message is dropped, or it would run along with the lead's two once the budget is raised.
  ann.queue = []
  const parked = (question: string) => ({ reason: 'budget', question, since: NOON }) as const
  // The first card carries the text of the daily stop, the second that of its own budget. Raising
  // the daily budget lets just the first go on.
  office.board.put(card('stopped', { needsInput: parked(stop) }))
  office.board.put(card('own', { needsInput: parked('It reached its $5.00 budget.') }))

  // Nothing has been raised yet, so this call must leave queue and cards as they are.
  office.resumeAfterBudget()
  expect(ran).toEqual([])
  // 20 leaves another 10 for today. Saving the setting is enough to set the work going;
  // resumeAfterBudget isn't called by the test here.
  setBudget(office, 20)
  await vi.waitFor(() => expect(ran).toEqual(['Hello', 'Anybody there?']))
  expect(answered).toEqual(['stopped: Carry on'])

  // The person hears of it again once that one is used up, too.
  const callPerson = vi.spyOn(office, 'callPerson')
  // This makes 20 of 20. It is still the same day as the first stop, but the person is called
  // again.
  office.countSpend(10)
  office.enqueue(ann, { prompt: 'And now?', source: 'user' })
  await vi.waitFor(() => expect(callPerson).toHaveBeenCalledWith("Today's budget is used"))
  ann.queue = []

  const pauseAutopilot = vi.spyOn(office, 'pauseAutopilot')
  // An autopilot that paused at the cap stays paused as long as the budget is used up.
  office.state.autopilot = { status: 'paused', plan: [], pausedAtCap: true }
  office.resumeAfterBudget()
  expect(pauseAutopilot).not.toHaveBeenCalled()
  answered.length = 0
  // Unlimited usage also lifts the budget per task, so the card that reached its own $5 goes on as
  // well, and the autopilot is set going with false.
  setDevFlags({ unlimitedUsage: true })
  office.resumeAfterBudget()
  expect(answered).toEqual(['stopped: Carry on', 'own: Carry on'])
  expect(pauseAutopilot).toHaveBeenCalledWith(false)
})

test('a card that stopped for the day’s budget keeps to its own, and goes on the next day', async () => {
  const { office, reopen } = await openTeam()
  setBudget(office, 10)
  const ann = office.mustGet('ann')
  const facts = { agentId: 'ann', title: 'Menu', brief: '', createdAt: 1, updatedAt: 1 }
  // The task has used 4 of its 5, so the day's budget is what stops it, not its own.
  office.state.tasks.put({ id: 't', status: 'queued', costUsd: 4, ...facts })
  office.board.put(card('c', { taskId: 't', column: 'doing' }))
  office.countSpend(10)
  office.enqueue(ann, { prompt: 'Go on', source: 'task', taskId: 't' })
  const isParked = (now: Office): boolean => now.board.get('c')?.needsInput !== undefined
  await vi.waitFor(() => expect(isParked(office)).toBe(true))
  // Board and state are written out before reopening, so that the card comes back parked.
  office.saveBoard()
  office.persist()
  // The day changes while the office is closed, and opening it is what sets the card going again.
  vi.setSystemTime(NOON + DAY)
  const { office: later } = await reopen()
  await vi.waitFor(() => expect(isParked(later)).toBe(false))
  // Going on by itself renews nothing: the 4 already spent still count, and 1 of 5 is left for the
  // card.
  expect(later.taskById('t')?.budgetFrom).toBeUndefined()
})

test('a card that the person has go on too early says what it waits for', async () => {
  const office = await open()
  const ann = office.mustGet('ann')
  const facts = { agentId: 'ann', title: 'Menu', brief: '', createdAt: 1, updatedAt: 1 }
  office.state.tasks.put({ id: 't', status: 'input', ...facts })
  const needsInput = { reason: 'budget', question: 'Paused: no money.', since: NOON } as const
  office.board.put(card('c', { taskId: 't', column: 'doing', needsInput }))
  office.countSpend(10)
  // The answer is accepted although the day's budget is used, and the turn it starts then runs
  // into the stop.
  office.answerCard('c', 'Carry on')
  await vi.waitFor(() => expect(ann.pausedForBudget).toBe(true))
  // The chat gives the stop that is in force now, not the older question on the card.
  expect(office.chatOf('ann').list.at(-1)).toMatchObject({ text: office.budgetStop()?.text })
})

test('the window hears when another plan or view decides whether the daily budget counts', async () => {
  const { office, events } = await openTeam()
  setBudget(office, 10)
  const snapshots = (): number => events.filter(({ type }) => type === 'snapshot').length
  const before = snapshots()
  // Nothing has changed since the office opened, so no snapshot is sent.
  office.noticePlans()
  expect(snapshots()).toBe(before)
  setAppView('simple')
  saveConfig({ method: 'claude' })
  // View and connection have both changed, which takes the daily budget away. The first call
  // reports that with one snapshot, and the second finds nothing new.
  office.noticePlans()
  office.noticePlans()
  expect(snapshots()).toBe(before + 1)
})

test('tokens are counted by the day', async () => {
  const office = await open()
  office.countTokens({ input: 1, output: 2, cacheRead: 3, cacheWrite: 4 })
  // The cache counts are left out here and add nothing, so 3 and 4 stay, while 1 + 100 and 2 + 20
  // are summed.
  office.countTokens({ input: 100, output: 20 })
  expect(office.tokensToday()).toEqual({ input: 101, output: 22, cacheRead: 3, cacheWrite: 4 })
  vi.setSystemTime(NOON + DAY)
  expect(office.tokensToday()).toEqual({ input: 0, output: 0, cacheRead: 0, cacheWrite: 0 })
})

test('the lead’s own sessions run on a model that was chosen, or on the usual one', async () => {
  const office = await open()
  // Neither the project nor the lead names a model or an effort, so the usual ones come back.
  office.settings = { ...office.settings, defaults: {} }
  const lead = office.mustGet('lead')
  lead.info = { ...lead.info, effort: undefined }
  expect(office.leadModel()).toEqual({ model: 'claude-opus-5-5', effort: 'medium' })
  office.settings = { ...office.settings, defaults: { model: 'sonnet', effort: 'high' } }
  expect(office.leadModel()).toEqual({ model: 'sonnet', effort: 'high' })
  // The chosen sonnet isn't on the team's list, so the allowed haiku takes its place. The effort
  // stays as chosen.
  office.setWorkspaceRules({ ...RULES, allowedModels: ['haiku'] })
  expect(office.leadModel()).toEqual({ model: 'haiku', effort: 'high' })
  // The list may begin with another program's model.
  office.setWorkspaceRules({ ...RULES, allowedModels: ['gpt', 'sonnet'] })
  expect(office.sideModel()).toBe('sonnet')
})
