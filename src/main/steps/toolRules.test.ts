import { expect, test } from 'vitest'
import { shop } from '../../../test/kit/stepScene'
import { allowedByRules, ruleAgainst } from './toolRules'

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
