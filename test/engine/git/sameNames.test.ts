/** Two people share a business by git, and its agents. */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { checkoutBranch } from '../../../src/main/git/branches'
import { gitSync } from '../../../src/main/git/remote'
import { writeAreaNote } from '../../../src/main/files/project/areaNotes'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../kit/project'

const ZOE = '.halvo/agents/zoe.md'
const FILE = '---\nname: Zoe\nrole: Baker\n---\nBake rye.\n'
const NOTE = '.halvo/area-notes/zoe.md'

/** Both have the first commit, and know the repository on the server. */
const twoClones = async (team: Readonly<Record<string, string>> = {}) => {
  const files = { '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n', ...team }
  // Two projects made apart, whose first commits needn't be the same one. That is why both are
  // reset to the server's main below.
  const [ana, ben] = [await temporaryProject({ files }), await temporaryProject({ files })]
  const origin = await temporaryFolder()
  await ana.git('clone', '--quiet', '--bare', '.', origin)
  for (const { git } of [ana, ben]) {
    await git('remote', 'add', 'origin', origin)
    await git('fetch', '--quiet')
    await git('reset', '--quiet', '--hard', 'origin/main')
    // With an upstream set, the bare `push` and `pull` of the tests know where to go.
    await git('branch', '--quiet', '--set-upstream-to', 'origin/main')
  }
  return { ana, ben }
}

test('two hires of one name both stay on the team', async () => {
  const { ana, ben } = await twoClones()
  const opened = [await openOffice(ana), await openOffice(ben)]
  // Both are hired before anything is shared, so neither office can know that the name is taken.
  const [hers = '', his = ''] = opened.map(({ office }) =>
    office.writeHire({ name: 'Zoe', role: 'Baker', instructions: 'Bake.' }),
  )
  for (const { git } of [ana, ben]) {
    await git('add', '.halvo/agents')
    await git('commit', '--quiet', '--message', 'Zoe')
  }
  await ana.git('push', '--quiet')
  // Both sides have a commit of their own, so this has to be a merge. It goes through because the
  // two hires are in different files.
  await ben.git('pull', '--quiet', '--no-rebase')
  await ben.git('push', '--quiet')
  await ana.git('pull', '--quiet')
  // Nothing tells the offices about the pull, so they have to notice the new files themselves,
  // which takes a moment.
  for (const { office } of opened)
    await vi.waitFor(() => expect([...office.agents.keys()]).toEqual(expect.arrayContaining([hers, his])))
  // Four hex digits after the name keep the two apart, as ids and as agents on the team.
  expect(hers).toMatch(/^zoe-[\da-f]{4}$/)
  expect(his).not.toBe(hers)
})

test('a hire that both have keeps one note, with what was written on either computer', async () => {
  const { ana, ben } = await twoClones({ [ZOE]: FILE })
  const opened = [await openOffice(ana), await openOffice(ben)]
  // The first text is for Ana's office and the second for Ben's, in the order in which they were
  // opened.
  const write = (...texts: readonly string[]): void => {
    for (const [at, { office }] of opened.entries()) {
      writeAreaNote(office.dataDir, 'zoe', texts[at] ?? '')
    }
  }
  const sync = async ({ folder, git }: TemporaryProject): Promise<void> => {
    await git('add', '.halvo/area-notes')
    await git('commit', '--quiet', '--message', 'Note')
    await gitSync(folder)
  }
  // Ana's note reaches the server first. Ben syncs while his own isn't committed yet, so the
  // joining happens on his computer, and Ana then gets the result. The pauses give the running
  // offices time to deal with changed files between the steps.
  const both = async (): Promise<readonly string[]> => {
    await pause(800)
    await sync(ana)
    await gitSync(ben.folder)
    await pause(800)
    const joined = await ben.read(NOTE)
    await sync(ben)
    await gitSync(ana.folder)
    await pause(800)
    // Both have to end with the same text, or the next round would start from two different notes.
    expect(await ana.read(NOTE)).toBe(joined)
    return joined.trim().split('\n')
  }

  // The first round has no common note. The line both wrote appears once, followed by Ana's own
  // and then Ben's.
  write('Oven: left\nYeast: fridge', 'Oven: left\nFlour: cellar')
  expect(await both()).toEqual(['Oven: left', 'Yeast: fridge', 'Flour: cellar'])
  // Now the joined note is the common start. Ben alone changed the oven, so "right" replaces
  // "left" instead of standing beside it, and Ana's new last line stays.
  write('Oven: left\nYeast: fridge\nFlour: cellar\nSalt: shelf', 'Oven: right\nYeast: fridge\nFlour: cellar')
  expect(await both()).toEqual(['Oven: right', 'Yeast: fridge', 'Flour: cellar', 'Salt: shelf'])
})

test('what an agent has noted never holds up a switch, and comes along', async () => {
  const { folder, git, read, write, commit } = await temporaryProject({ files: { 'menu.txt': 'Soup\n' } })
  // This branch is made before Zoe and her note exist, so a switch to it would normally take the
  // note away.
  await git('branch', 'older')
  await commit('Zoe', { [ZOE]: FILE, [NOTE]: 'Oven: left\nYeast: fridge\n' })
  await write({ [NOTE]: 'Oven: right\nYeast: fridge\n', 'menu.txt': 'Stew\n' })
  await checkoutBranch(folder, 'older', 'commit')
  // Reads the note on the older branch, which shows that it came along, and adds a line there.
  await write({ [NOTE]: `${await read(NOTE)}Salt: shelf\n` })
  await checkoutBranch(folder, 'main')
  // The line from main's own commit said "left". What was noted since wins over it, and the line
  // added on the other branch is there too.
  expect(await read(NOTE)).toBe('Oven: right\nYeast: fridge\nSalt: shelf\n')
})

test('a sync leaves what an agent has noted where a teammate has emptied the note', async () => {
  const { ana, ben } = await twoClones({ [ZOE]: FILE, [NOTE]: 'Shelf: rye\n' })
  await ana.git('rm', '--quiet', NOTE)
  await ana.git('commit', '--quiet', '--message', 'Empty')
  await ana.git('push', '--quiet')
  // Ben's addition isn't committed when the deletion arrives.
  await ben.write({ [NOTE]: 'Shelf: rye\nYeast: fridge\n' })
  await gitSync(ben.folder)
  // The whole note stays, with the old line too, and not just what Ben's side had added.
  expect(await ben.read(NOTE)).toBe('Shelf: rye\nYeast: fridge\n')
})
