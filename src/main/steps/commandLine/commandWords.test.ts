/*
 * Pins down how a command line is taken apart: the program behind its wrappers, code handed to a
 * shell, git's subcommand, and the paths that words lead to. Most tables go through the real
 * parser first, so quotes and escapes are already resolved when the function under test sees the
 * words.
 */
import { expect, test } from 'vitest'
import { allCommands, shellCode } from './allCommands'
import { commandText } from './commandText'
import { commandWords } from './commandWords'
import { gitSubcommand } from './gitSubcommand'
import { expandHome, isInside, resolvePath } from './paths'
import { shellCommands } from './shellCommands'

const only = (line: string) => shellCommands(line)[0]?.words ?? []

// Options that take a value must swallow it, or `5` in `timeout -k 5` would pass for the program.
// `sudo` stays in front, since isAdministration looks for it there.
test.each([
  ['A=1 B+=2 git push', 'git push'],
  ['timeout 60 git push', 'git push'],
  ['timeout -k 5 --signal KILL 60 git push', 'git push'],
  ['xargs -n 20 rm -rf', 'rm -rf'],
  ['xargs -0n20 -I{} -P 4 mv {} old/', 'mv {} old/'],
  ['nice -n 10 env -u HOME -i A=1 nohup make', 'make'],
  ['/usr/bin/env python3 a.py', 'python3 a.py'],
  ["env -S'git push' origin", 'git push origin'],
  [`env -iS 'A=1 nice g"i"t\\_push # later' -f`, 'git push -f'],
  ["env --split='-u A -C src make'", 'make'],
  ['command -v node', 'which node'],
  ['exec 3> a.txt', ''],
  ['A=1', ''],
  ['sudo ls', 'sudo ls'],
])('%j runs %j', (line, program) => {
  expect(commandWords(only(line)).join(' ')).toBe(program)
})

// In `-euo pipefail` the final `o` takes the next word, so the search goes on to `-c`. Behind
// `deploy.sh`, `-c` belongs to the script.
test.each([
  ["bash -c 'git push --force'", 'git push --force'],
  ['/bin/zsh -lc "ls" name', 'ls'],
  ['bash -euo pipefail -c ls', 'ls'],
  ['timeout 5 sh -c ls', 'ls'],
  ['eval git "push -f"', 'git push -f'],
  ['bash -x deploy.sh -c', undefined],
  ['bash', undefined],
  ['grep -c ls a', undefined],
])('the code that %j runs', (line, code) => {
  expect(shellCode(only(line))).toBe(code)
})

// The order is depth first: `sh` is followed by its own `rm` and `git` before `mv`, the second
// program of `find`, has its turn.
test('what a command starts stands behind it', () => {
  const line = `find . -name '*.log' -exec sh -c 'rm "$1" && git push' _ {} \\; -ok mv {} a +; ls`
  expect(allCommands(line).map(({ words }) => words[0])).toEqual(['find', 'sh', 'rm', 'git', 'mv', 'ls'])
})

test.each([
  ['git push', 'git push'],
  [['bash', '-lc', 'git push | cat'], 'git push | cat'],
  [['git', 'commit', '-m', "it's done"], `git commit -m 'it'\\''s done'`],
  [['echo', ''], "echo ''"],
  [7, undefined],
])('the line of %j', (command, line) => {
  expect(commandText(command)).toBe(line)
})

test.each([
  ['push', 0],
  ['-C ../site -c a=b --no-pager push -f', 5],
  ['--version', -1],
])('the subcommand of git %s', (args, place) => {
  expect(gitSubcommand(args.split(' '))).toBe(place)
})

// Climbing stops at the root or the drive, and from a Windows folder `/d/old` means drive d.
test.each([
  ['/a/b', '../c/./d//', '/a/c/d'],
  ['/a', '../../..', '/'],
  ['/', 'a', '/a'],
  ['C:\\shop', 'a\\b/../c', 'C:/shop/a/c'],
  ['C:\\shop', '/d/old', 'd:/old'],
  ['C:\\shop', '..\\..', 'C:/'],
])('from %s, %s leads to %s', (folder, path, whole) => {
  expect(resolvePath(folder, path)).toBe(whole)
})

// `/code/shopping` shares only its first letters with `/code/shop`, so whole folder names must
// match. `$HOMES` is another variable than `$HOME` and stays an ordinary name.
test.each([
  ['a.txt', true],
  ['/code/shop', true],
  ['../shopping/a.txt', false],
  ['~/a.txt', false],
  ['$HOME/a.txt', false],
  ['${HOME}', false],
  ['$HOMES/a.txt', true],
  ['~tmp/a.txt', false],
  ['~+/a.txt', true],
  ['~$offer.docx', true],
  ['/tmp/../etc/hosts', false],
  ['/TMP/a', false],
])('whether %s lies inside', (path, inside) => {
  const whole = resolvePath('/code/shop', expandHome(path, { home: '/home/ann', user: 'ann' }))
  expect(isInside(whole, ['/code/shop', '/tmp'])).toBe(inside)
})

test('systems that ignore case find a folder under any name', () => {
  expect(isInside('/Users/ann/.SSH/id', ['/Users/ann/.ssh'], { ignoresCase: true })).toBe(true)
  // The home folder's name differs from the user's, so `~ANN` has to be matched by user, while
  // `~ben` becomes a folder beside this home.
  const ann = { home: '/Users/Ann Lee', user: 'ann' }
  expect(['~ANN/a', '~ben/a'].map(path => expandHome(path, ann))).toEqual([
    '/Users/Ann Lee/a',
    '/Users/ben/a',
  ])
})
