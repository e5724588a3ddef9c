/** A turn that has replied stays open for the commands that it left running. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { scriptedModel, tool } from '../../kit/model'
import { openTeam, type Team, TURNS } from '../../kit/team'

const command = 'echo $$ > shell; sleep 600'

test.each([
  {
    how: 'other work is queued',
    end: (team: Team) => team.start('next'),
    notes: [`Ended “${command}”, which still ran in the background: other work was waiting.`],
  },
  { how: 'the person presses Stop', end: ({ office }: Team) => office.stop('ada'), notes: [] },
])('the wait names its command, and ends it and finishes the card when $how', async ({ end, notes }) => {
  const model = await scriptedModel()
  model.on(() => true, 'Finished.')
  model.on(/Do c\./, tool('Bash', { command, description: 'Serve', run_in_background: true }), 'All done.')
  const team = await openTeam()
  const { office } = team
  team.set({ defaults: { permissionMode: 'bypassPermissions' } })
  office.hurriedWaitMs = 50
  team.start('c')
  const shell = await vi.waitFor(() => {
    expect(office.mustGet('ada').info.activity).toMatchObject({ label: `Waiting for: ${command}` })
    return Number(readFileSync(join(office.folder, 'shell'), 'utf8')) || expect.unreachable()
  }, TURNS)
  end(team)
  await team.taskIs('c', 'done')
  await team.idle()
  expect(team.taskOf('c').result).toBe('All done.')
  expect(team.notesOf('ada').filter(note => !note.includes('Sonnet'))).toEqual(notes)
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow(), TURNS)
})
