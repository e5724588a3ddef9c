import { expect, test } from 'vitest'
import { shop } from '../../../test/kit/stepScene'
import { destructiveReason } from './destructiveReason'

test.each<[command: string | readonly string[], reason?: string]>([
  ['sudo ls', 'runs a command with sudo'],
  ['git push --force-with-lease=main', 'force-pushes'],
  ['git push -uf origin main', 'force-pushes'],
  ['git push origin +main', 'force-pushes'],
  ["bash -c 'git push --force'", 'force-pushes'],
  [['sh', '-c', 'git push -f'], 'force-pushes'],
  [['echo', 'a; git push -f']],
  ['git push -u origin main && git fetch -f'],
  ['/bin/rm -r "$HOME/Documents/old"', 'deletes $HOME/Documents/old, outside the project'],
  ['rm -r "${HOME%/}/Documents"', 'deletes ${HOME%/}/Documents, outside the project'],
  [
    'if [ -d ~/Documents/old ]; then rm -rf ~/Documents/old; fi',
    'deletes ~/Documents/old, outside the project',
  ],
  ['rm -rf ~ann/Documents', 'deletes ~ann/Documents, outside the project'],
  ['rm docs/a.txt', 'deletes docs/a.txt, outside the project'],
  ['rm -rf dist ../main-shop/dist /tmp/a'],
  ['rm -rf .git', 'deletes the whole project'],
  ['cd src && rm -rf ..', 'deletes the whole project'],
  ['rm -rf ./*', 'deletes the whole project'],
  ['rm -rf "$PWD"', 'deletes the whole project'],
  ['rm -f * .gitignore && rm -rf src/*'],
  ['npm test | tee ~/log.txt', 'writes ~/log.txt, outside the project'],
  ['npm test > ~/log.txt', 'writes ~/log.txt, outside the project'],
  ['npm test > log.txt 2> /dev/null | tee /dev/stderr'],
  ['echo Hi | claude -p --allowedTools "Bash(*)"', 'starts another agent, whose steps nobody checks'],
  [`node -e "execSync('codex exec Hi')"`, 'starts another agent, whose steps nobody checks'],
  ['echo "a', "runs a command that can't be read through"],
])('%s', (command, reason) => {
  expect(destructiveReason('Bash', { command }, shop())).toBe(reason)
})

test('file tools stay inside as well', () => {
  const write = (path: string) => destructiveReason('Write', { file_path: path }, shop())
  expect(write('../notes.md')).toBe('writes ../notes.md, outside the project')
  expect(write('notes.md')).toBeUndefined()
  expect(destructiveReason('Read', { file_path: '/etc/hosts' }, shop())).toBeUndefined()
})
