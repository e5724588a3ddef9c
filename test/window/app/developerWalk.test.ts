/** A developer's first day: their own repository, a sprint, a run, and everything merged and promoted on GitHub. */
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { onCodex } from '../../kit/acpPrograms'
import { startApp } from '../../kit/app'
import { boardOn, openTool } from '../../kit/board'
import { ON_BRANCHES, shell } from '../../kit/branches'
import { editorOf } from '../../kit/editor'
import { GITHUB_REMOTE } from '../../kit/githubServer'
import { standInGitHub } from '../../kit/github'
import { fullCard, planOf } from '../../kit/heldTurns'
import { scriptedModel, tool } from '../../kit/model'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { finish, officeIn } from '../../kit/teamApp'
import { PATIENCE_MS } from '../../../scripts/testPatience.js'

/**
 * The redirect overwrites the file, so a later "Stew" replaces "Soup" in menu.md and isn't added
 * below it.
 */
const say = (words: string, file: string) => tool('Bash', { command: `echo ${words} > ${file}` })

const sections = (solution: string, file: string) => ({
  problem: 'There is none.',
  solution,
  doneWhen: 'It is there.',
  files: [file],
})

/**
 * The two cards write different files, so they can't conflict with each other. The one conflict in
 * this test comes from the commit made outside the app.
 */
const KICKOFF = tool('mcp__office__propose_kickoff', {
  summary: 'There is no menu yet.',
  members: [
    { name: 'Mika', role: 'Menus', instructions: 'Write menus.', why: 'There is none.' },
    { name: 'Rowan', role: 'Prices', instructions: 'Set prices.', why: 'Nothing has one.' },
  ],
  goal: 'Open',
  cards: [
    { title: 'Menu', ...sections('Write the menu.', 'menu.md'), assignee: 'Mika' },
    { title: 'Prices', ...sections('Set the prices.', 'prices.md'), assignee: 'Rowan' },
  ],
})

test.runIf(hasPrograms('gh'))("a developer's first day", async () => {
  const model = await scriptedModel()
  const codex = await onCodex(model)
  const project = await temporaryProject({ files: { 'README.md': '# A café\n' } })
  const github = await standInGitHub(project)
  const started = await startApp({ project, env: { APP_VIEW_DEFAULT: 'developer' } })
  const { office, cardOf, act } = officeIn(started)
  const { press, type, choose, sees, named, textsOf } = screenOf(started.page)
  const { lines } = editorOf(started.page)
  const board = boardOn(started.page)
  const { page } = started
  const go = (place: string) => page.locator(`.sidebar ::-p-text(${place})`).click()
  // Polls because the verdict comes from a reviewing agent some time after the work is done. A
  // title without a card gives undefined and is tried again.
  const isReviewed = (title: string) =>
    expect.poll(async () => (await cardOf(title))?.review?.verdict).toBe('pass')
  await page.setViewport({ width: 1400, height: 900 })
  page.setDefaultTimeout(PATIENCE_MS)
  // Spreads the change over what is saved now, so a later call with just reviewMode keeps the
  // branch settings. The merge is shallow: a given `defaults` replaces the old one whole.
  const set = (settings: object) =>
    page.evaluate(async changed => {
      const before = await globalThis.app.getProjectSettings('project')
      await globalThis.app.setProjectSettings('project', { ...before, ...changed })
    }, settings)
  // With "agent+human" a card needs the reviewer's pass and then an approval, which the steps
  // below give in that order. bypassPermissions lets the scripted shell commands run without a
  // question for each.
  await set({
    ...ON_BRANCHES,
    reviewMode: 'agent+human',
    autoApproveTasks: true,
    defaults: { permissionMode: 'bypassPermissions' },
  })

  // The kickoff's sprint is looked at first, and one of its people goes to Codex.
  model.on(() => true, 'Noted.')
  // The rule before this one matches everything, so this and the following ones count on being
  // preferred to it. The replies after a pattern are used in turn: first the tool calls, then the
  // closing words.
  model.on(/Kick off this project/, KICKOFF, 'Have a look.')
  model.on(/New task from \w+: Menu/, say('Soup', 'menu.md'), finish, 'Soup it is.')
  model.on(/Make it stew/, say('Stew', 'menu.md'), finish, 'Stew it is.')
  // Rowan is moved to Codex below, so this reply is built by the codex helper instead of the Bash
  // tool the others use.
  model.on(/New task from \w+: Prices/, codex.command('echo 4 > prices.md'), 'All cost 4.')
  // Replays just the commits after the worktree's start onto the new dev. A conflict makes the
  // rebase fail and the part after || run. In a rebase "theirs" is the commit being replayed, so
  // Stew wins over Fish, and GIT_EDITOR=true accepts the commit message without opening an editor.
  const resolve =
    'git rebase --onto origin/dev refs/worktree/start || { git checkout --theirs . && git add . && GIT_EDITOR=true git rebase --continue; }'
  model.on(/## Merge conflict/, tool('Bash', { command: resolve }), finish, 'Stew it stays.')
  model.on(/Review this finished card/, 'VERDICT: PASS')
  await type('What do you want to get done first?', 'Open')
  await press('Plan a team and a first sprint')
  // The sprint stands still until "Start sprint". That leaves time to add the reviewer and change
  // Rowan's program before any card is handed out.
  await press('Review it on the board first')
  await act({ type: 'create_reviewer' })
  await press('More for Rowan')
  await named('Settings…', 'menuitem').click()
  // The choice of programs may come in after the dialog has opened; choosing before Codex is
  // listed would find no such option.
  await page.waitForSelector('option[value=codex]')
  await choose('Runs on', 'codex')
  await press('Save')
  await press('Start sprint')

  // The first card goes back with a comment on its line.
  await isReviewed('Menu')
  await board.open((await cardOf('Menu'))?.id ?? '')
  await press('Review changes')
  await expect.poll(lines).toContain('Soup')
  await page.locator('.diff-host .line-numbers').click()
  await page.locator('.review-note input').fill('Make it stew')
  await page.keyboard.press('Enter')
  await press('Send the card back')
  await sees('Sent. The agent has your comments.')
  await page.keyboard.press('Escape')
  // The comment travels in the card's description, and its words are what the "Make it stew" rule
  // above answers to.
  await expect.poll(async () => (await cardOf('Menu'))?.description).toContain('Make it stew')
  await isReviewed('Menu')

  // Someone else's menu is merged first, so it goes back once more.
  const theirs = `git clone -q -b dev ${GITHUB_REMOTE} . && echo Fish > menu.md && git add . && git -c user.name=Kim -c user.email=kim@example.com commit -qm Fish && git push -q`
  // Works from a separate clone, so the app learns of it through the remote. Both sides now add
  // menu.md with different text, which git can't merge by itself. The name and address given with
  // -c count for that one commit and need no git configuration.
  await shell(await temporaryFolder(), theirs)
  await press('Approve')
  // The approval doesn't land the card but sends it back with this heading, which is what the rule
  // with the rebase answers to.
  await expect.poll(async () => (await cardOf('Menu'))?.description).toContain('## Merge conflict')
  await page.keyboard.press('Escape')
  // Each try approves the card if it is ready and returns the column it had before that, so "done"
  // shows on a later try at the earliest. A card that returns to review gets approved again.
  const lands = async (title: string) => {
    const card = await cardOf(title)
    const isReady = card?.column === 'review' && card.review?.verdict === 'pass'
    if (isReady) await act({ type: 'card_review', id: card.id, decision: 'approve' })
    return card?.column
  }
  for (const title of ['Menu', 'Prices']) await expect.poll(() => lands(title)).toBe('done')
  expect(github.git('show', 'dev:menu.md')).toBe('Stew')

  // A run in two phases, up to a cap, and over a restart at its checkpoint.
  await set({ reviewMode: 'off' })
  for (const id of ['sign', 'flyer']) {
    await act({ type: 'card_save', card: fullCard(id) })
    // The backslash is doubled because the pattern is built from a string; a single one would be
    // lost and leave a plain w.
    model.on(new RegExp(`New task from \\w+: ${id}`), say(id, `${id}.md`), finish, 'It is there.')
  }
  // One card in each phase, so the end of the first is a checkpoint with work still to come. The
  // run waits there until "Continue", after the restart.
  const plan = planOf([{ sign: { agent: 'mika' } }, { flyer: { agent: 'mika' } }])
  model.on(/\[Autopilot\] The user wants/, tool('mcp__autopilot__autopilot_plan', plan))
  await go('Autopilot')
  await press('Plan phases')
  await type('Spending cap', '7')
  await page.keyboard.press('Enter')
  await press('Start')
  await sees('Phase 1 done')

  // Meanwhile the developer looks at the code and the costs, and promotes what there is.
  await press('Show Editor')
  await press('Open a file…')
  await named('Open a file', 'combobox').fill('readme')
  await page.keyboard.press('Enter')
  await expect.poll(lines).toContain('# A café')
  await press('Hide Editor')
  await press('Show Terminal')
  await page.locator('.xterm').click()
  await page.keyboard.type('git show dev:menu.md > seen.txt\n')
  // The file doesn't exist until the shell has run the command, so a failed read counts as empty
  // and is tried again.
  await expect.poll(() => project.read('seen.txt').catch(() => '')).toBe('Stew\n')
  await press('Promote to main')
  await press('Open a PR to main')
  await sees('Opened a pull request')
  expect(github.pulls.at(-1)).toMatchObject({ baseRefName: 'main', headRefName: 'dev', state: 'OPEN' })
  await press('Done')
  await go('Board')
  await openTool(started.page, 'Costs')
  // The cells are joined into one text, so the pattern asks for each card's name with its own
  // model after it: Menu with Claude's, Prices with the one Codex ran on.
  await expect
    .poll(async () => (await textsOf('.costs-table td')).join())
    .toMatch(/Menu.*(?:Sonnet|Opus).*Prices.*GPT/i)

  await started.restart()
  // The helpers above were made for the page from before the restart, so the page is taken from
  // `started` again and gets a new screenOf.
  await started.page.locator('.sidebar ::-p-text(Autopilot)').click()
  await screenOf(started.page).press('Continue')
  await expect.poll(async () => (await office()).autopilot.status).toBe('finished')
  expect((await office()).board.map(({ column }) => column)).toEqual(['done', 'done', 'done', 'done'])
  // Six fit the starting commit, Fish, and one for each of the four cards. Soup and Stew therefore
  // reach dev as a single commit.
  expect(github.git('log', '--format=%s', 'dev').split('\n')).toHaveLength(6)
})
