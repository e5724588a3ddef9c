/*
 * Holds file tools and shell commands to one verdict on which paths decide what runs later. Each
 * path goes through both routes, then come commands that write indirectly, and a project nested in
 * such a folder.
 */
import { expect, test } from 'vitest'
import { sceneIn, shop } from '../../../test/kit/stepScene'
import { changesWhatRuns } from './changesWhatRuns'

// The pattern is anchored: `.mcp.json.md` goes on past its end, and `.github` isn't `.git/`.
test.each([
  ['.mcp.json', true],
  ['/code/shop/.claude/settings.local.json', true],
  ['site/.git/hooks/pre-commit', true],
  ['.husky/pre-push', true],
  ['.VSCode/tasks.json', true],
  ['.halvo/settings.json', true],
  ['.halvo/agents/ann.md', true],
  ['.halvo/notes/settings.json', false],
  ['.gitignore', false],
  ['.github/workflows/test.yml', false],
  ['docs/claude/.mcp.json.md', false],
])('whether writing %s changes what runs', (path, changes) => {
  expect(changesWhatRuns('Write', { file_path: path }, shop())).toBe(changes)
  expect(changesWhatRuns('Bash', { command: `echo '{}' > ${path}` }, shop())).toBe(changes)
  expect(changesWhatRuns('Read', { file_path: path }, shop())).toBe(false)
})

// Only what is written counts, so `.mcp.json` as the source of `cp` is harmless. `git config
// core.editor` merely reads: the last argument is left out of the search, which leaves no setting.
test.each([
  ['cp new/.mcp.json .', true],
  ['cp .mcp.json old.json', false],
  ['mv hooks .husky', true],
  ['cd .claude && sed -i s/a/b/ settings.json', true],
  ['cat .git/config && git commit -am done', false],
  ['git config core.hooksPath hooks', true],
  ['git config user.name Ann && git config core.editor', false],
])('whether %s changes what runs', (command, changes) => {
  expect(changesWhatRuns('Bash', { command }, shop())).toBe(changes)
})

test('a working folder may lie in the data folder', () => {
  const card = '/code/shop/.claude/worktrees/card'
  const ground = sceneIn([card, '/code/shop'])
  expect(changesWhatRuns('Write', { file_path: 'a.ts' }, ground)).toBe(false)
  expect(changesWhatRuns('Write', { file_path: '.mcp.json' }, ground)).toBe(true)
})
