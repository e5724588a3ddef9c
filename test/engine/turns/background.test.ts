/** A turn that has replied stays open for the commands that it left running. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { backgroundWait } from '../../../src/main/office/turns/claude/claudeRun'
import { atEnd } from '../../kit/cleanup'
import { scriptedModel, tool } from '../../kit/model'
import { openTeam, type Team } from '../../kit/team'

/**
 * The shell writes its own process id to the file `shell` before it sleeps, so a test can later
 * ask the system whether that process is still there. Ten minutes is far longer than the tests
 * wait, so a process that is gone didn't simply run out.
 */
const command = 'echo $$ > shell; sleep 600'
const runs = tool('Bash', { command, description: 'Serve', run_in_background: true })

const ends = (status: string, question?: string) => tool('mcp__workspace__finish_card', { status, question })

/** Ada works on a card, and her command runs. Gives its process. */
const begun = async (team: Team): Promise<number> => {
  // With permissions bypassed, the Bash call starts without a question to the person, which would
  // otherwise hold up the turn.
  team.set({ defaults: { permissionMode: 'bypassPermissions' } })
  // Set before the card starts, so that a wait which other work hurries is over after 50 ms.
  team.office.hurriedWaitMs = 50
  team.start('c')
  return await vi.waitFor(() => {
    expect(team.office.mustGet('ada').info.activity).toMatchObject({ label: `Waiting for: ${command}` })
    // Each way of being too early throws, and `vi.waitFor` tries again: the read fails while the
    // file is missing, and an empty file gives `Number('')`, which is 0, so `expect.unreachable()`
    // throws.
    return Number(readFileSync(join(team.office.folder, 'shell'), 'utf8')) || expect.unreachable()
  })
}

test.each([
  {
    how: 'other work is queued',
    end: (team: Team) => team.start('next'),
    notes: [`Ended “${command}”, which still ran in the background: other work was waiting.`],
  },
  { how: 'the person presses Stop', end: ({ office }: Team) => office.stop('ada'), notes: [] },
])('the wait names its command, and ends it and finishes the card when $how', async ({ end, notes }) => {
  const model = await scriptedModel()
  // The catch-all comes first and the rule for the card after it. A later rule wins over an
  // earlier one, so the order of the two matters.
  model.on(() => true, 'Finished.')
  // The agent finishes the card before it starts the command, so nothing runs yet that could stand
  // in the way of `done`. What is left open is the turn, which has replied but still has a
  // command.
  model.on(/Do c\./, ends('done'), runs, 'All done.')
  const team = await openTeam()
  const shell = await begun(team)
  end(team)
  await team.taskIs('c', 'done')
  await team.idle()
  expect(team.taskOf('c').result).toBe('All done.')
  expect(team.notesOf('ada').filter(note => !note.includes('Sonnet'))).toEqual(notes)
  // Signal 0 reaches no process; it just checks that the id exists, and throws once it doesn't.
  // The check is repeated because the process may go a little after the card is done.
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
})

test('a card whose agent waits for a command before it goes on isn’t done: no other work hurries it, and a Stop stops it', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Finished.')
  // Unlike in the test above, the agent doesn't call `finish_card`, so its reply leaves the card
  // unfinished and queued work has no claim to end the command.
  model.on(/Do c\./, runs, 'I look at it once it is built.')
  const team = await openTeam()
  const shell = await begun(team)
  team.start('next')
  // Ten times the 50 ms that `begun` sets, so a hurried wait would have ended well before the
  // statuses are compared.
  await pause(500)
  expect([team.taskOf('c').status, team.taskOf('next').status]).toEqual(['running', 'queued'])
  team.office.stop('ada')
  await team.taskIs('c', 'failed')
  await team.taskIs('next', 'done')
  await team.idle()
  expect(team.taskOf('c').result).toBe('Stopped.')
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
})

test('in a chat, an agent hears that its command ends soon after the reply, and what outlives that', async () => {
  const model = await scriptedModel()
  // The inner shell is put in the background with its output sent away, so this Bash call returns
  // at once and the agent can reply. `rows` appears about four seconds later, provided that
  // nothing has killed the shell by then.
  const later = 'nohup sh -c "sleep 4; echo 30000 > rows" > /dev/null 2>&1 &'
  const short = tool('Bash', { command: 'sleep 1', run_in_background: true })
  model.on(() => true, 'It has ended.')
  model.on(/Count them\./, short, tool('Bash', { command: later }), 'It runs.')
  const team = await openTeam()
  team.set({ defaults: { permissionMode: 'bypassPermissions' } })
  team.office.act({ type: 'send', agentId: 'ada', text: 'Count them.' })
  const rows = join(team.office.folder, 'rows')
  await vi.waitFor(() => expect(readFileSync(rows, 'utf8')).toBe('30000\n'))
  // The messages of all requests become one string, since it matters that the agent was told this,
  // and not in which request.
  const heard = JSON.stringify(model.requests.map(({ body }) => body.messages))
  expect(heard).toContain('If this still runs a few minutes after your reply, it is ended.')
})

test('a card isn’t done while its command runs, and is once that has ended', async () => {
  const model = await scriptedModel()
  const line = 'sleep 3; echo 30000 > rows'
  // `finish_card` comes here while the command still sleeps, so it is refused with a text that
  // names the command. The agent has to call it again, in the next rule, once it hears that the
  // command has completed.
  model.on(/Do c\./, tool('Bash', { command: line, run_in_background: true }), ends('done'), 'I wait for it.')
  model.on(/<status>completed/, ends('done'), 'All rows are there.')
  const team = await openTeam()
  team.set({ defaults: { permissionMode: 'bypassPermissions' } })
  team.start('c')
  await team.taskIs('c', 'done')
  // The replies from before and after the wait both count for the result, joined by a blank line.
  expect(team.taskOf('c').result).toBe('I wait for it.\n\nAll rows are there.')
  const refusals = model.requests.filter(({ text }) => text.includes(`would end with the card: ${line}.`))
  expect(refusals).not.toEqual([])
})

test('a card waits for a silent command however long it takes, also in a session that goes on, and its agent looks at it now and then', async () => {
  // `backgroundWait` is one object shared by whatever imports it, so a copy of its values is kept
  // and written back at the end. Without that, later tests in this process would run with the
  // short wait.
  const usual = { ...backgroundWait }
  atEnd(() => Object.assign(backgroundWait, usual))
  // One second is much less than the twelve that the command takes, so the agent is asked to look
  // at it while it still runs.
  backgroundWait.ms = 1000
  const model = await scriptedModel()
  const line = 'sleep 12; echo Trained > model'
  const trains = tool('Bash', { command: line, run_in_background: true })
  model.on(/Do c\./, trains, ends('needs_input', 'How many epochs?'))
  model.on(/Ninety/, trains, 'I wait for the training.')
  model.on(/What you started in the background still runs\./, 'Epoch 12 of 90.')
  // The copy fails unless `model` exists, and that is written after the twelve seconds. The file
  // `checked` thus proves that the agent went on after the command had ended by itself.
  const checks = tool('Bash', { command: 'cp model checked' })
  model.on(/<status>completed/, checks, ends('done'), 'The model is there.')
  const team = await openTeam()
  team.set({ defaults: { permissionMode: 'bypassPermissions' } })
  team.start('c')
  await team.taskIs('c', 'input')
  await team.idle()
  // This ends the command, and the session hears of that first when it goes on.
  team.office.act({ type: 'card_answer', id: 'c', answer: 'Ninety.' })
  // The first command ended with the question, so `<status>completed` has to come from the second
  // one, started after the answer “Ninety.”
  await team.taskIs('c', 'done')
  expect(readFileSync(join(team.office.folder, 'checked'), 'utf8')).toBe('Trained\n')
  // How often the agent looks depends on timing, so two to four looks pass, but they must stand
  // between the first reply and the last.
  expect(team.taskOf('c').result).toMatch(
    /^I wait for the training\.(?:\n\nEpoch 12 of 90\.){2,4}\n\nThe model is there\.$/,
  )
})
