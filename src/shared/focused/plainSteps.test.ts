/*
 * Feeds whole engine sentences to `plainStop` and `plainPower` and compares the full result. A row
 * with undefined in second place falls back to its own input, so it expects the text back
 * unchanged.
 */
import { expect, test } from 'vitest'
import { plainPower, plainStop } from './plainSteps'

// The second command itself holds “: it b.”; the greedy match takes the last “: it ” as the start
// of the reason.
test.each([
  [
    'Wants to run `git push --force origin main`: it force-pushes to evil.example/a.',
    'Wants to replace the online copy of the work on evil.example/a, with all that others changed there.',
  ],
  [
    '“Menu”: Wants to run `echo "a: it b." > /tmp/a.txt`: it writes /tmp/a.txt, outside the project. To let it run, answer “Allow once”.',
    "“Menu”: Wants to change a file outside the business's folder: a.txt.",
  ],
  ['Wants to run `rm -rf photos`: it deletes a whole folder.', undefined],
])('the stop %j in plain words', (text, plain = text) => expect(plainStop(text)).toBe(plain))

// The comma in “Edit(a, b.md)” splits nothing, since a new rule must begin with a capital or
// “mcp__”.
test.each([
  [
    'Maya works in the mode “bypassPermissions”',
    'Maya does everything without asking you: run any program, and change or delete any file',
  ],
  [
    'Agents do these without asking: Bash(npm *), Bash(git log), WebFetch, mcp__google-drive__list, Edit(a, b.md)',
    'Agents do these without asking: run any command that begins with “npm”, run the command “git log”, open any site, use Google Drive and change a, b.md',
  ],
  ['A command that checks finished work: npm test', undefined],
])('the folder brings %j in plain words', (line, plain = line) => expect(plainPower(line)).toBe(plain))
