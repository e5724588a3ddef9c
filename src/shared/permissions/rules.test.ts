/*
 * Checks which lines isRule takes and which line ruleProblem complains of.
 */
import { expect, test } from 'vitest'
import { isRule, ruleProblem } from './rules'

test.for([
  'Bash',
  'Bash(git push *)',
  'Edit(src/**)',
  'WebFetch(domain:a.example)',
  'mcp__mail',
  'mcp__mail__*',
])('%s is a rule', line => expect(isRule(line)).toBe(true))

// “Bash(a) *” fails because nothing may follow the closing bracket, and “touch” because a plain
// tool name starts with a capital.
test.for(['rm -rf *', 'touch', 'Bash (npm test)', 'Bash npm test', 'Bash(git push', 'Bash()', 'Bash(a) *'])(
  '%s is none',
  line => expect(isRule(line)).toBe(false),
)

test('the first line that is no rule is told, and empty ones are none', () => {
  expect(ruleProblem(['Bash', '', 'rm -rf *', 'touch'])).toContain("“rm -rf *” isn't a rule.")
  expect(ruleProblem(['Bash', ' '])).toBeUndefined()
})
