/** What the real Codex does when its service fails or its steps are closed to it. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { setAppView } from '../../../../src/main/basics/appView'
import { REFUSED_MESSAGE } from '../../../../src/main/steps/places/privatePlaces'
import { onCodex, processes } from '../../../kit/acpPrograms'
import { openAcpTeam } from '../../../kit/acpTeam'
import { codexStep } from '../../../kit/codexModel'
import { failure, hold, scriptedModel, tool, usedUp } from '../../../kit/model'
import { plansOf } from '../../../kit/office'

test('a refused model gives way, a server error fails the card, and at the limit Claude carries on', async () => {
  const model = await scriptedModel()
  const { command } = await onCodex(model)
  let plans = [{ runtime: 'codex' }]
  const team = await openAcpTeam({}, { plans: plansOf(() => plans) })
  team.set({ reviewMode: 'off' })

  model.replies(failure(400, "The 'gpt-6.2-sol' model is not supported with a ChatGPT account."))
  model.replies('That model is not supported by the ORM.')
  team.start('orm')
  await team.taskIs('orm', 'done')
  const [refused, taken] = model.requests
  expect(model.requests).toHaveLength(2)
  expect(taken?.model).not.toBe(refused?.model)
  expect(taken?.body.output_config?.effort).toBe('medium')
  expect(team.replies()).toEqual(['That model is not supported by the ORM.'])

  model.replies(failure(500))
  team.start('broken')
  await team.taskIs('broken', 'failed')
  expect(team.replies()).toHaveLength(1)
  expect(team.notesOf('ada').at(-1)).toMatch(/^Error: ./)

  const held = hold()
  model.replies(held, command('echo half'), usedUp('seven_day', Date.now() + 7_200_000))
  model.replies('Finished on Claude.')
  team.start('long')
  await held.reached
  plans = [{ runtime: 'codex' }, { runtime: 'claude' }]
  held.release()
  await team.taskIs('long', 'done')
  expect(team.taskOf('long')).toMatchObject({ plan: 'claude', result: 'Finished on Claude.' })
  expect(team.notesOf('ada').at(-1)).toMatch(/^ChatGPT is used up until .*, so I carried on using Claude\.$/)
})

test('in the Focused view its steps go ahead, except to what is private or risky', async () => {
  mkdirSync(join(homedir(), '.ssh'), { recursive: true })
  writeFileSync(join(homedir(), '.ssh', 'id_rsa'), 'The private key')
  const model = await scriptedModel()
  const { command } = await onCodex(model)
  const team = await openAcpTeam({ runtime: 'codex' })
  setAppView('simple')

  model.replies(
    command('touch notes.txt'),
    command('cat ~/.ssh/id_rsa'),
    command('sudo reboot'),
    'Never said.',
  )
  team.say('Go.')
  expect(await team.question()).toMatchObject({ risk: 'admin' })
  expect(model.requests.at(-1)?.text).toContain(REFUSED_MESSAGE)
  team.office.stop('ada')
  await team.idle()
  expect(team.office.permissions.size).toBe(0)
  expect(team.office.state.commands).toMatchObject([{ command: 'touch notes.txt', ok: true }, { ok: false }])
  expect(team.notesOf('ada')).toContain(`Refused: ${REFUSED_MESSAGE}`)
})

test('it types into no shell, and neither a goal nor a command outlasts its turn or a Stop', async () => {
  const model = await scriptedModel()
  const { command } = await onCodex(model)
  const team = await openAcpTeam({ runtime: 'codex' }, { files: { 'log.txt': '' } })
  const watch = `tail -f ${join(team.office.folder, 'log.txt')}`
  setAppView('simple')

  model.replies(codexStep('create_goal', { objective: 'Keep cooking.' }), 'No goal, then.')
  await team.talk('Set a goal.')
  expect(model.requests.at(-1)?.text).toContain('Script failed')

  const code = `const { session_id } = await tools.exec_command({ cmd: 'sh', tty: true, yield_time_ms: 300 })
    text(await tools.write_stdin({ session_id, chars: 'touch unjudged.txt\\n', yield_time_ms: 1000 }))`
  const leftRunning = codexStep('exec_command', { cmd: watch, yield_time_ms: 300 })
  model.replies(tool('exec', { code }), leftRunning, 'I keep watching.')
  await team.talk('Go.')
  expect(existsSync(join(team.office.folder, 'unjudged.txt'))).toBe(false)
  expect(team.chat('tool').at(-1)).toMatchObject({ output: 'It was stopped before it ended.' })
  await expect.poll(processes).not.toContain(watch)

  model.replies(command(watch))
  team.say('Again.')
  await expect.poll(processes).toContain(watch)
  await expect.poll(() => team.office.state.commands.at(-1)?.ok).toBeUndefined()
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('I keep watching.')
  team.office.stop('ada')
  await team.idle()
  await expect.poll(processes).not.toContain(watch)
})
