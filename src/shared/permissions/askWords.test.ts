/*
 * Pins how a tool call is put into plain words for the person who is asked to allow it, and how an
 * agent's questions and the picks made for them are read. The wording is tried from the outside
 * through the request's tool name and input, so the rows also cover the private helpers that take
 * command lines apart. Further tests fix how hosts, folders and files are named. The functions get
 * literal values, and no state passes between tests.
 */
import { expect, test } from 'vitest'
import { answeredInput, answerFor, answersFor, readQuestions } from '../chat/askUser'
import { firstCommand, permissionWhat, plainFolder, plainPlace } from './askWords'
import { urlHost } from './webHosts'

// In a command line a deletion wins wherever it stands, then the first command that does more than
// look, then a write to a file. Text handed to a command must not count: the "rm" inside the
// heredoc is dropped, and so are the "|" and ">" in the quoted grep pattern. Double quotes around
// "$(" stay, because the shell runs what is inside. With "find -exec" the words stay general, as
// another program does the work. A command also outweighs verbs in the tool's name, so "Rename the
// script" is told by its git call.
test.each([
  ['WebFetch', { url: 'http://localhost:3000/a' }, "open the site's preview to look at it"],
  ['WebFetch', { url: 'FILE:///code/a.html' }, "open one of the business's pages to look at it"],
  ['WebFetch', { url: 'https://localhost.evil.example/' }, 'open localhost.evil.example'],
  ['mcp__workspace__notes_write', {}, 'write a document'],
  ['mcp__workspace__read_anything', {}, 'read a document'],
  ['mcp__workspace__board_list', {}, "look at the team's list of jobs"],
  ['mcp__codenav__find', {}, "use the business's documents"],
  ['mcp__google-drive_2__list', {}, 'use Google Drive 2'],
  ['Search the drive', { server: 'google-drive', tool: 'search' }, 'use Google Drive'],
  ['mcp__browser__browser_click', {}, 'press a button on a web page'],
  ['Search', { query: 'opening hours' }, 'look something up on the web'],
  ['Edit', { file_path: 'a.md' }, 'change a document'],
  ['Creating notes.md', {}, 'change a document'],
  ['Rename the script', { command: ['git', 'mv', 'a', 'b'] }, 'save or check a version of the work'],
  ['Bash', { command: 'cd site && A=1 /usr/bin/python3.12 make.py' }, 'run a small program'],
  ['Bash', { command: 'cd site' }, 'use a tool on this computer'],
  ['Bash', { command: `ls -l | grep "a|b; c > d" 2>/dev/null` }, "look through the business's files"],
  ['Bash', { command: 'echo "Rose,40" >> "Flower order.csv"' }, 'change a document'],
  ['Bash', { command: "cat > menu.md <<'EOF'\nrm is a word\nEOF" }, 'change a document'],
  ['Bash', { command: 'cat > a.py <<EOF\nprint(1)\nEOF\npython3 a.py' }, 'run a small program'],
  ['Bash', { command: 'ls && mkdir old; rm menu.md' }, 'delete a file'],
  ['Bash', { command: 'find . -name "*.csv" -delete' }, 'delete a file'],
  ['Bash', { command: 'find . -exec shred {} +' }, 'use a tool on this computer'],
  ['Bash', { command: 'echo "$(rm menu.md)"' }, 'delete a file'],
  ['View notes.md', {}, 'read a document'],
  ['Tool', { locations: [] }, 'read a document'],
  ['Tool', {}, 'use a tool on this computer'],
])('%s with %j wants to %s', (toolName, input, what) => {
  expect(permissionWhat({ toolName, input }).what).toBe(what)
})

test('a risk says more than the tool', () => {
  const ask = { toolName: 'Bash', input: { command: 'cat ~/Downloads/a' } }
  expect(permissionWhat({ ...ask, risk: 'read', target: '/Users/ann/Downloads' }).what).toBe(
    'read files in your Downloads folder',
  )
  // Only the last two folders are named, since a bare "website" could belong to several clients.
  const website = { risk: 'read', target: '/Users/ann/clients/florist/website' } as const
  expect(permissionWhat({ ...ask, ...website, isOtherProject: true }).what).toBe(
    'read files of another business, florist/website',
  )
  expect(permissionWhat({ ...ask, risk: 'spend' })).toEqual({ what: 'pay for something' })
})

test('a web page is named by its host, whatever stands before it', () => {
  // Everything before the "@" is sign-in data, so the visit goes to evil.example although the
  // address opens with a bank's name.
  const url = 'https://bank.example@evil.example/login'
  expect(permissionWhat({ toolName: 'WebFetch', input: { url } })).toEqual({
    what: 'open evil.example',
    web: 'evil.example',
  })
})

test.each([
  ['https://Shop.example/a', 'shop.example'],
  [' shop.example:8080/a', 'shop.example'],
  ['mailto:ann@shop.example', undefined],
  ['https://', undefined],
])('the host of %j', (url, host) => {
  expect(urlHost('WebFetch', { url })).toBe(host)
  // The same address under a tool that visits no page gives no host, so the tool's name counts as
  // well as the input.
  expect(urlHost('Bash', { url })).toBeUndefined()
})

// The home prefix is cut off first and the last folder left gives the name, without a leading dot.
// With nothing left it is the home folder itself, or the main folder where there was no home
// prefix.
test.each([
  ['/Users/ann', 'your home folder'],
  ['/home/ann/.config/', 'your config folder'],
  ['C:\\Users\\ann\\Work', 'your Work folder'],
  ['/Volumes/Backup', 'the Backup folder on this computer'],
  ['/', 'the main folder on this computer'],
])('%s is %s', (folder, words) => {
  expect(plainFolder(folder)).toBe(words)
})

// Here the first folder below home is named, not the nearest one, so "2026" is left out. The home
// folder itself has nothing below it and falls to the wording for places outside.
test.each([
  ['/Users/ann/Downloads/2026/report.pdf', 'a file in your Downloads folder: report.pdf'],
  ['/home/ann/notes.txt', 'a file in your home folder: notes.txt'],
  ['/Users/ann', "a file outside the business's folder: ann"],
  ['/tmp/x/y.txt', "a file outside the business's folder: y.txt"],
])('%s is %s', (file, words) => {
  expect(plainPlace(file)).toBe(words)
})

test('the first command is the one that says what a line does', () => {
  // The folder change and the assignment are skipped, and quotes come off the arguments. A line
  // with nothing else in it gives an empty list.
  const line = "cd app && FOO=1 python3 make.py --out 'x' | cat"
  expect(firstCommand(line)).toEqual(['python3', 'make.py', '--out', 'x'])
  expect(firstCommand('cd app; A=1\npushd b')).toEqual([])
})

test('questions are read whole or not at all', () => {
  // The blank header, description and second option are left out of the result without spoiling
  // the question.
  const good = {
    question: ' Which? ',
    header: ' ',
    options: [{ label: ' A ', description: '' }, { label: ' ' }],
  }
  expect(readQuestions({ questions: [good, { question: 'Why?', options: 'x', multiSelect: true }] })).toEqual(
    [
      { question: 'Which?', options: [{ label: 'A' }], multiSelect: false },
      { question: 'Why?', options: [], multiSelect: true },
    ],
  )
  // One blank or null question spoils the whole set, good ones included, and so does an empty
  // list.
  for (const questions of [[good, { question: ' ' }], [good, null], [], 'Which?'])
    expect(readQuestions({ questions })).toBeUndefined()
  // The input goes back with its questions as they came, untrimmed, while the answers are keyed by
  // the trimmed text.
  expect(answeredInput({ questions: [good] }, { 'Which?': 'A' })).toEqual({
    questions: [good],
    answers: { 'Which?': 'A' },
  })
})

test('picks become answers once every question has one', () => {
  const options = ['A', 'B', 'C'].map(label => ({ label }))
  const one = { question: 'One?', options, multiSelect: false }
  const many = { question: 'Many?', options, multiSelect: true }
  expect(answerFor(one)).toBe('')
  expect(answerFor(one, { picked: ['B', 'A'], other: ' ' })).toBe('A')
  // Picks follow the order of the options, not of the clicks, and one that is no option is
  // dropped. The "and" comes from the typed text, which is trimmed and put last.
  expect(answerFor(many, { picked: ['B', 'A', 'gone'], other: ' and D ' })).toBe('A, B, and D')
  const picks = new Map([['Many?', { picked: ['C'] }]])
  // "One?" has no pick yet, so there are no answers at all, not even the finished one for "Many?".
  expect(answersFor([one, many], picks)).toBeUndefined()
  expect(answersFor([many, many], picks)).toEqual({ 'Many?': 'C' })
})
