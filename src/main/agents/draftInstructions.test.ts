/*
 * Runs the drafting and changing of instructions with a fake model in place of a real one. One
 * test reads the finished prompt, the others look at what becomes of the model's answer and at
 * when the model isn't asked at all.
 */
import { expect, test, vi } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { agentDraftPrompt, changeAgent, draftAgent, draftContext } from './draftInstructions'

const ada = { name: 'Ada', role: 'Cook' }

test("the prompt has the project's first file of instructions that says anything, cut short", async () => {
  const { folder } = await temporaryProject({
    files: { 'AGENTS.md': '\n', 'CLAUDE.md': 'x'.repeat(7000) },
    git: false,
  })
  const prompt = agentDraftPrompt(
    { ...ada, rough: 'No fish.' },
    draftContext(folder, [{ name: 'Ben', role: '' }]),
  )
  // AGENTS.md is blank and so passed over. The 7000 letters of CLAUDE.md are cut to 6000 with an
  // ellipsis below, and the final $ makes the team the end of the prompt.
  expect(prompt).toMatch(
    /Name: Ada\nRole: Cook\n\nThe user's notes:\nNo fish\.\n\n.*:\nx{6000}\n…\n\n.*:\n- Ben: no role given$/,
  )
})

test.each([
  ['```markdown\nYou cook.\n\n\n\n## How to work\n```', 'You cook.\n\n## How to work'],
  [
    'You cook.\n\n### working with the Lead, daily\n- Report.\n\n## Good output\nSoup.',
    'You cook.\n\n## Good output\nSoup.',
  ],
])('the answer %j is cleaned to %j', async (answer, instructions) => {
  expect(await draftAgent(ada, {}, async () => answer)).toBe(instructions)
})

// The fake answers with nothing but the section that is always taken out, so the last call is left
// with an empty text. The check that it wasn't called has to stand before that call.
test('nothing is asked without a role or a change, and an answer with nothing in it is a failure', async () => {
  const ask = vi.fn<() => Promise<string>>(async () => '## Working with the lead\nReport.')
  await expect(draftAgent({ ...ada, role: ' ' }, {}, ask)).rejects.toThrow('a name and a role first')
  expect(await changeAgent('You cook.', ' ', ada, {}, ask)).toBe('You cook.')
  expect(ask).not.toHaveBeenCalled()
  await expect(changeAgent('You cook.', 'Bake', ada, {}, ask)).rejects.toThrow('came back empty')
})
