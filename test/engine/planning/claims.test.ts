/** Two running cards in one folder never write the same file, and never wait on each other. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hold, scriptedModel, tool } from '../../kit/model'
import { openTeam, type Team } from '../../kit/team'

/**
 * The path may be relative to the folder or absolute; the first test uses both for a.md.
 */
const claim = (path: string) => tool('mcp__workspace__claim_files', { paths: [path], why: 'It is needed.' })
/**
 * Reads the file anew each time. If it is missing or can't be parsed this throws, and expect.poll
 * tries again.
 */
const listed = ({ office }: Team): unknown =>
  JSON.parse(readFileSync(join(office.dataDir, 'claims.json'), 'utf8'))

test('two cards that need each other’s files take turns, and both finish', async () => {
  const model = await scriptedModel()
  const team = await openTeam()
  team.set({ defaults: { ...team.office.settings.defaults, permissionMode: 'acceptEdits' }, maxParallel: 2 })
  const file = join(team.office.folder, 'a.md')
  const write = (content: string) => tool('Write', { file_path: file, content })
  const [ada, ben] = [hold(), hold()]
  model.on(() => true, 'Finished.')
  // The catch-all above is registered first, so these narrower patterns must win over it. Each
  // card starts with one file and then asks for the other's, which would leave both waiting if
  // neither gave way.
  model.on(/Do a\./, ada, claim('b.md'), 'I wait for b.md.')
  model.on(/Do b\./, write('too early'), claim(file), ben, 'I wait for a.md.')
  model.on(/are free now/, claim('a.md'), write('by Ben'), 'Finished.')

  team.start('a', { files: ['a.md'] })
  await ada.reached
  team.start('b', { assignee: 'ben', files: ['b.md'] })
  await ben.reached
  expect(model.requests.map(({ text }) => text).join()).toContain(
    'a.md is being edited by “a”, another running card.',
  )
  await expect
    .poll(() => listed(team))
    .toEqual({
      a: { title: 'a', agent: 'ada', files: ['a.md'], since: expect.any(Number) },
      b: { title: 'b', agent: 'ben', files: ['b.md'], since: expect.any(Number) },
    })

  // The order matters. Ada asks for b.md while b has it, so a goes to waiting and lets go of a.md.
  // Then b can claim that, write it and finish.
  ada.release()
  await team.taskIs('a', 'waiting')
  ben.release()
  await team.taskIs('b', 'done')
  expect(readFileSync(file, 'utf8')).toBe('by Ben')
  // Card a goes on once b is moved to the done column, and at the end no claim is left in the
  // list.
  team.office.userMoveCard('b', 'done')
  await team.taskIs('a', 'done')
  await expect.poll(() => listed(team)).toEqual({})
})

test('a write is held only for another agent’s card, in the folder that they share', async () => {
  const team = await openTeam({ held: true })
  const { office } = team
  const held = (path: string) => office.heldWrite(office.mustGet('ada'), path) !== undefined
  await team.work('a', { files: ['a.md'] })
  team.start('next', { files: ['a.md', 'next.md'] })
  team.put('rider', { files: ['rider.md'] })
  // Card b also claims a.md, which Ada's own card has, and it brings along the files of rider,
  // which runs with it.
  team.start('b', { assignee: 'ben', files: ['a.md', 'package.json'], runsWith: ['rider'] })
  const inFolder = ['a.md', 'next.md', 'rider.md', 'web/yarn.lock'].map(path => join(office.folder, path))
  // Ada may write a.md and next.md, which her own cards name. She is held from rider.md, and from
  // web/yarn.lock, which no card names but which goes with b's package.json. The last path merely
  // begins like the folder's and lies outside it.
  expect([...inFolder, `${office.folder}-copy/package.json`].map(held)).toEqual([
    false,
    false,
    true,
    true,
    false,
  ])
  await expect
    .poll(() => listed(team))
    .toEqual({
      a: expect.anything(),
      next: expect.anything(),
      b: { title: 'b', agent: 'ben', files: ['a.md', 'package.json', 'rider.md'] },
    })

  // A merge's marks mean nothing to the agents.
  writeFileSync(join(office.dataDir, 'claims.json'), '<<<<<<< mine\n{}\n=======\n{\n>>>>>>> theirs\n')
  // The title is changed and changed back so that the list is written again. That replaces the
  // broken text with the full list, and the card ends as it was.
  office.saveCard({ id: 'a', title: 'Renamed' })
  office.saveCard({ id: 'a', title: 'a' })
  await expect.poll(() => Object.keys(listed(team) as object)).toEqual(['a', 'next', 'b'])

  // Whatever else changes there meanwhile keeps git from giving a whole stash back.
  expect(office.briefFor(team.cardOf('a'), []).forAgent).toContain('git stash push -- <files>')
  // With worktrees each card has a folder of its own, so no write is held and the advice on
  // stashing goes. The brief still points to the list of claims.
  team.set({ isolation: 'worktree' })
  expect(inFolder.some(held)).toBe(false)
  expect(office.briefFor(team.cardOf('a'), []).forAgent).not.toContain('git stash')
  expect(office.briefFor(team.cardOf('a'), []).forAgent).toContain(join(office.dataDir, 'claims.json'))
})
