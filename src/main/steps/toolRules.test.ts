import { expect, test } from 'vitest'
import { shop } from '../../../test/kit/stepScene'
import { allowedByRules, hidesProgram, ruleAgainst } from './toolRules'

const inputOf = (tool: string, text: string) =>
  tool === 'Bash' ? { command: text } : tool === 'WebFetch' ? { url: text } : { file_path: text }

test.each([
  // The rule, the step, whether the rule would refuse it, and whether it would allow it.
  ['Bash(git push *)', 'Bash', 'git push', true, true],
  ['Bash(git push:*)', 'Bash', 'git  push origin', true, true],
  ['Bash(git push *)', 'Bash', 'git pushed', false, false],
  ['Bash(git push *)', 'Bash', 'make && git push', true, false],
  ['Bash(git push *)', 'Bash', 'git push > log', true, false],
  ['Bash(git push *)', 'Bash', `sh -c 'A=1 /usr/bin/git "push"'`, true, false],
  ['Bash(echo *)', 'Bash', 'echo $(make)', true, false],
  ['Bash(git * main)', 'Bash', 'git merge main', true, true],
  ['Bash', 'Bash', 'make > log', true, true],
  ['Edit(.env*)', 'Edit', 'api/.env.local', true, true],
  ['Edit(.env*)', 'Bash', 'cd api && echo A=1 >> .env', true, false],
  ['Edit(.env*)', 'Read', '.env', false, false],
  ['Read(./docs/**)', 'Bash', 'cat docs/plan.md', true, false],
  ['Edit(src/**/*.ts)', 'Edit', 'lib/src/a.ts', false, false],
  ['Edit(src/**/*.ts)', 'Edit', 'src/../../a.ts', false, false],
  ['Read(~/Documents)', 'Read', 'docs/plan.md', true, false],
  ['Read(//etc)', 'Read', '/etc/hosts', true, true],
  ['WebFetch(domain:shop.example)', 'WebFetch', 'https://shop.example@evil.example', false, false],
  ['mcp__mail', 'mcp__mail__send', '', true, true],
  ['mcp__mail', 'mcp__mailer__send', '', false, false],
])('%s on %s %s', (rule, tool, text, refuses, allows) => {
  const input = inputOf(tool, text)
  expect(ruleAgainst([rule], tool, input, shop())).toBe(refuses ? rule : undefined)
  expect(allowedByRules([rule], tool, input, shop())).toBe(allows)
})

test.each([
  // The rules, a command, whether they allow all that it starts.
  ['git fetch *', 'git fetch origin main', true],
  ['git fetch *', 'git fetch --upload-pack=./run .', false],
  ['git fetch:*', 'git fetch --upload ./run .', false],
  ['git fetch *', 'P=--upload-pack=./run; git fetch $P .', false],
  ['git fetch *', 'git fetch "ext::./run"', false],
  ['git ls-remote *', 'git ls-remote --exec=./run .', false],
  ['git push *', 'git push --receive-pack=./run . main', false],
  ['git archive *', 'git archive --remote=. --exec=./run main', false],
  ['git clone *', 'git clone -u./run . copy', false],
  ['git clone *', 'git clone -c core.sshCommand=./run git@git.example:a copy', false],
  ['git grep *', 'git grep -O./run lamp', false],
  ['git rebase *', 'git rebase -x ./run main', false],
  ['git bisect *', 'git bisect run ./run', false],
  ['git submodule *', 'git submodule foreach ./run', false],
  ['git *', 'git -c core.pager=./run log', false],
  ['git *', 'git -c core.pager=cat log', true],
  ['git *', 'git --config-env=core.sshCommand=RUN fetch', false],
  ['git *', 'git --config-env core.sshCommand=RUN fetch', false],
  ['git *', 'git --exec-path=. fetch', false],
  ['find *', "find . -name '*.md' -exec ./run {} +", false],
  ['find *', "find . -name '*.md' -exec wc -l {} +", true],
  ['rg *', 'rg --pre ./run lamp', false],
  ['sort *', 'sort --compress-program=./run a.csv', false],
  ['git rebase *, npm test', "git rebase -x 'npm test' main", true],
  ['git rebase *, *', 'git rebase -x ./run main', true],
])('a star in “%s” on %s', (patterns, command, allows) => {
  const rules = patterns.split(', ').map(pattern => `Bash(${pattern})`)
  expect(hidesProgram(rules, { command }, shop())).toBe(!allows)
  if (!allows) expect(allowedByRules(rules, 'Bash', { command }, shop())).toBe(false)
})
