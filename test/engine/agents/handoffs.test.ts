/*
 * Plays a handoff of an agent's work between two people's copies of one project, with real git
 * repositories and a scripted model that writes the brief. One office saves the brief as a
 * Markdown file under .halvo/handoffs, commits and pushes it; the other finds the file after a
 * pull and picks it up. Tests of refused pick-ups start from a handwritten handoff file instead,
 * and check that branches, files and queues stay as they were. Offices are held by default, so a
 * message for an agent stays in its queue, where a test can read it.
 */
import { expect, test, vi } from 'vitest'
import { writeHook } from '../../kit/branches'
import { failure, scriptedModel } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject, type TemporaryProject } from '../../kit/project'
import { TEAM_FILES, teamOf } from '../../kit/team'

/** Two people's copies of a project, and the remote between them. */
async function clones(): Promise<readonly [TemporaryProject, TemporaryProject]> {
  // A bare remote is needed: by default git refuses a push to the branch that a normal repository
  // has checked out.
  const remote = await temporaryProject({ files: {}, git: false })
  await remote.git('init', '--bare', '--initial-branch=main')
  const robin = await temporaryProject({ files: { ...TEAM_FILES, 'menu.md': 'Soup\n' } })
  await robin.git('remote', 'add', 'origin', remote.folder)
  // This sets an upstream for main alone. The branch winter, made later by a test, has none when
  // its handoff is pushed.
  await robin.git('push', '-u', 'origin', 'main')
  const kim = await temporaryProject({ files: {}, git: false })
  // Git clones into an existing folder only while it's empty, hence the project without files or a
  // repository.
  await kim.git('clone', remote.folder, '.')
  await kim.git('config', 'user.name', 'Kim')
  await kim.git('config', 'user.email', 'kim@example.com')
  return [robin, kim]
}

/**
 * The name is learned before a test goes on, because it ends up in what the office writes, as in
 * `pickedUpBy: Kim`.
 */
async function open(project: TemporaryProject, { held = true } = {}) {
  const team = teamOf(await openOffice(project))
  team.office.held = held
  await team.office.learnMyName()
  return team
}

/**
 * The id inside differs from the file's name on purpose: the tests find this handoff as h1, so the
 * name of the file decides. `007` has to stay text and not become the number 7. The quotes around
 * the branch let YAML read names such as `@{-1}`.
 */
const handoffOn = (branch: string) => ({
  '.halvo/handoffs/h1.md': `---\nid: other\nagentId: ada\nfrom: 007\nbranch: "${branch}"\nstatus: open\n---\n\nGo on.\n`,
})

test('a handoff travels alone by git, shows unasked, and is picked up once', async () => {
  const model = await scriptedModel()
  // Two answers for two requests: the first is the brief, the second the turn that the pick-up
  // starts in Kim's office.
  model.on(/Write a handoff brief/, '## Goal\nA winter menu.')
  model.on(/\[Handoff from Robin Tester\]/, 'The soup is done.')
  const [robin, kim] = await clones()
  const [giver, taker] = [await open(robin), await open(kim, { held: false })]
  await robin.git('switch', '-c', 'winter')
  await robin.write({ 'menu.md': 'Stew\n' })
  // The change is staged but not committed, to show below that the handoff's commit takes in its
  // own file alone and leaves the index as it was.
  await robin.git('add', 'menu.md')
  giver.put('menu', { title: 'Winter menu', assignee: 'ada' })
  // Wishes 0 to 69 are more than a brief takes in. Its conversation starts at Wish 11, so the
  // eleven oldest are left out.
  for (let at = 0; at < 70; at++) giver.office.addMessage('ada', { kind: 'user', text: `Wish ${at}.` })

  // A blank receiver counts as none, and the note then speaks of the team.
  await giver.office.createHandoff({ agentId: 'ada', to: ' ', note: 'No fish.', push: true })
  expect(giver.notesOf('ada').at(-1)).toBe("Handed off to the team and pushed. They'll see it after pulling.")
  expect(model.requests[0]?.text).toMatch(
    /says: No fish\.\n\nGit branch: winter\n[^]*Conversation:\nUSER: Wish 11\./,
  )
  const id = giver.office.handoffs[0]?.id ?? expect.unreachable()
  const file = `.halvo/handoffs/${id}.md`
  expect(await robin.git('show', '--name-only', '--format=%s')).toBe(`Hand off Ada: Winter menu\n\n${file}`)
  expect(await robin.git('diff', '--cached', '--name-only')).toBe('menu.md')

  // Kim is still on main after this pull, which merges winter into it. The pick-up is what
  // switches the clone to winter.
  await kim.git('pull', 'origin', 'winter')
  await vi.waitFor(() => expect(taker.office.handoffs).toEqual(giver.office.handoffs))
  // Two pick-ups at once and one after them must add up to a single note and a single request to
  // the model.
  await Promise.all([taker.office.pickUpHandoff(id), taker.office.pickUpHandoff(id)])
  await taker.office.pickUpHandoff(id)
  await taker.idle()
  expect(await kim.git('branch', '--show-current')).toBe('winter')
  expect(await kim.read(file)).toMatch(/status: picked-up\ncreatedAt: \d+\npickedUpBy: Kim\n---\n\n## Goal/)
  expect(taker.notesOf('ada')).toEqual(["Picked up Robin Tester's handoff on winter."])
  expect(model.requests).toHaveLength(2)
  expect(model.requests[1]?.text).toContain('until I confirm.\n\n## Goal\nA winter menu.')
})

test('a brief that fails leaves nothing, and a push that is rejected leaves the handoff open', async () => {
  const model = await scriptedModel()
  // Replies are used in order: the first brief fails, the second one succeeds.
  model.replies(failure(400))
  model.replies('Go on.')
  const [robin, kim] = await clones()
  // Kim's extra commit puts the remote's main ahead of Robin's, so git rejects Robin's push as not
  // a fast-forward.
  await kim.git('commit', '--allow-empty', '-m', 'Ahead')
  await kim.git('push')
  const { office, notesOf } = await open(robin)
  const handOff = () => office.createHandoff({ agentId: 'ada', to: 'Kim', note: '', push: true })
  await handOff()
  expect(notesOf('ada').at(-1)).toMatch(/^Couldn't hand off: The request failed: API Error: 400/)
  expect(office.handoffs).toEqual([])
  await handOff()
  // The brief was already saved when the push failed, so the note says where it is and the handoff
  // stays open.
  expect(notesOf('ada').at(-1)).toMatch(/^Couldn't hand off: [^]*rejected[^]* Handoff saved in /)
  expect(office.handoffs).toMatchObject([{ title: "Ada's work", status: 'open' }])
})

test('two handoffs at one time both arrive', async () => {
  const model = await scriptedModel()
  model.on(/Write a handoff brief/, 'Go on.')
  const [robin] = await clones()
  // The hook makes a push last at least a second, so that the two handoffs overlap.
  await writeHook(robin, 'pre-push', 'sleep 1')
  const { office, notesOf } = await open(robin)
  const agents = ['ada', 'ben']
  await Promise.all(agents.map(agentId => office.createHandoff({ agentId, to: 'Kim', note: '', push: true })))
  const pushed = "Handed off to Kim and pushed. They'll see it after pulling."
  expect(agents.map(agentId => notesOf(agentId).at(-1))).toEqual([pushed, pushed])
})

// Git would read the last three names as something else: those with a leading dash as options, and
// `@{-1}` as the branch checked out before, which is winter here. They have to be refused before
// git acts on them.
test.each([
  ['winter', 'uncommitted changes (menu.md) would be overwritten'],
  ['-Cwinter', "isn't a valid branch name"],
  ['--orphan=x', "isn't a valid branch name"],
  ['@{-1}', "isn't a valid branch name"],
])('a handoff on %s that is out of reach changes nothing', async (branch, why) => {
  const project = await temporaryProject({
    files: { ...TEAM_FILES, ...handoffOn(branch), 'menu.md': 'Soup' },
  })
  await project.git('switch', '-c', 'winter')
  await project.write({ 'menu.md': 'Stew' })
  await project.git('commit', '-am', 'Stew')
  await project.git('switch', 'main')
  // Winter has Stew committed and main has Salad uncommitted, so a switch would lose the Salad.
  await project.write({ 'menu.md': 'Salad' })
  // This lists the branches with their tips and marks the current one, so an equal text afterwards
  // rules out a switch as well as a new or moved branch.
  const before = await project.git('branch', '-v')
  const { office, notesOf, queueOf } = await open(project)
  await office.pickUpHandoff('h1')
  expect(notesOf('ada')).toEqual([expect.stringContaining(why)])
  expect(notesOf('ada')[0]).toContain(`Couldn't switch to ${branch}: `)
  expect(await project.git('branch', '-v')).toBe(before)
  expect([office.handoffs[0]?.status, queueOf('ada')]).toEqual(['open', []])
})

test('a file in a merge conflict is left alone, and a dismissed handoff is over', async () => {
  // One file has the conflict inside its front matter, the other around it. Neither may be listed
  // or rewritten.
  const conflicts = {
    '.halvo/handoffs/keys.md':
      '---\nagentId: ada\n<<<<<<< HEAD\nstatus: open\n=======\nstatus: picked-up\n>>>>>>> x\n---\n',
    '.halvo/handoffs/whole.md': '<<<<<<< HEAD\n---\nagentId: ada\n---\n=======\n>>>>>>> x\n',
  }
  const project = await temporaryProject({ files: { ...TEAM_FILES, ...handoffOn(''), ...conflicts } })
  const { office, queueOf } = await open(project)
  // A dismissal is recorded in the same field as a pick-up, so the pick-up after it finds the
  // handoff closed and queues nothing.
  office.act({ type: 'handoff_dismiss', id: 'h1' })
  await office.pickUpHandoff('h1')
  expect(office.handoffs).toMatchObject([{ id: 'h1', from: '007', pickedUpBy: 'Robin Tester (dismissed)' }])
  expect(queueOf('ada')).toEqual([])
  expect(await project.git('diff', '--name-only', '.halvo/handoffs')).toBe('.halvo/handoffs/h1.md')
})

test('a handoff of an agent whose file didn’t come along says so', async () => {
  // Takes Ada's file out of the team. The note then goes to the lead, as Ada has no chat here, and
  // the handoff stays open for another try.
  const { '.halvo/agents/ada.md': _, ...others } = TEAM_FILES
  const { office, notesOf } = await open(await temporaryProject({ files: { ...others, ...handoffOn('') } }))
  await office.pickUpHandoff('h1')
  expect(notesOf('lead')).toEqual([expect.stringContaining("ada isn't on your team. Ask 007 to commit")])
  expect(office.handoffs[0]?.status).toBe('open')
})

test('on another computer, only agents that had a conversation hear of a fresh one', async () => {
  const { office, notesOf } = await open(await temporaryProject({ files: TEAM_FILES }))
  // Ada gets a session and Ben doesn't, so the reset has something to clear, and to tell, for Ada
  // alone.
  office.saveAgent('ada', { sessionId: 'old', promptHash: 'old' })
  office.resetSessions('Moved.')
  expect(office.state.agents.get('ada')).toMatchObject({ sessionId: undefined, promptHash: undefined })
  expect([notesOf('ada'), notesOf('ben')]).toEqual([['Moved.'], []])
})
