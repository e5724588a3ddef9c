/*
 * Pins the wording of tool calls and shell commands against tables of examples. The first table
 * sends small calls through the step wording and compares one or both tenses. The second sends
 * command lines straight to the command wording, with a fixed data folder, and compares the done
 * tense alone. The tests after them cover the result that stands beside a label, and whether a
 * path lies in a folder.
 */
import { expect, test } from 'vitest'
import type { View } from '../../../shared/app/view'
import { commandLabel, inProject, stepLabel } from './stepLabels'
import { testResult } from './commandLabels'

/**
 * Input and summary default to empty text, so a row gives only what its case turns on. With both
 * empty, the fallback words show, such as “a file” for Read.
 */
const call = (name: string, input = '', summary = '') => ({ name, input, summary })
/**
 * Longer than a quoted text may be: its row expects 39 letters and an ellipsis inside the quotes.
 * The ellipsis after the quotes is the one that ends the active tense.
 */
const long = 'a'.repeat(60)

// The Write row breaks off inside its JSON, so its path comes from the text scan and not from the
// parser, escaped quote included. In the address with an @, the host is what follows it. The
// constructor row would fail if the words were looked up in a plain object, which inherits a
// property of that name.
test.each([
  [call('Read', '{"file_path":"/p/src/app.ts"}'), 'Reading app.ts…', 'Read app.ts'],
  [call('Read'), 'Reading a file…', 'Read a file'],
  [call('NotebookEdit', '{"notebook_path":"a/b.ipynb/"}'), 'Editing b.ipynb…', 'Edited b.ipynb'],
  [call('Write', '{"file_path":"/p/no\\"te.md","content":"cut sh'), 'Writing no"te.md…', 'Wrote no"te.md'],
  [call('Grep', `{"pattern":"${long}"}`), `Searching code for “${'a'.repeat(39)}…”…`, undefined],
  [call('Glob'), 'Finding files…', 'Found files'],
  [call('WebFetch', '{"url":"https://docs.example.com/a/b"}'), 'Reading docs.example.com…', undefined],
  [call('WebFetch', '{"url":"https://bank.example@evil.example/login"}'), 'Reading evil.example…', undefined],
  [call('WebFetch', '{}'), 'Reading a page…', 'Read a page'],
  [call('Agent', '{"description":"the tests"}'), 'Handing off: the tests…', 'Handed off: the tests'],
  [call('mcp__workspace__board_list'), 'Checking the board…', 'Checked the board'],
  [call('tool', '', ' list_team '), 'Checking the team…', 'Checked the team'],
  [call('edit', '{"path":"x/y.ts"}', 'Edit y'), 'Editing y.ts…', 'Edited y.ts'],
  [call('search', '{"query":"seats"}'), 'Searching code for “seats”…', undefined],
  [call('execute', '{"command":"npm ci"}'), 'Installing packages…', 'Installed packages'],
  [call('think', '{}', 'Weighing it up'), 'Weighing it up…', 'Weighing it up'],
  [call('mcp__shop__cancel_all-orders'), 'Cancel all orders…', 'Cancel all orders'],
  [call('TaskUpdate', '{"taskId":"1"}'), 'Planning the next steps…', 'Planned the next steps'],
  [call('AskUserQuestion', '{"questions":[]}'), 'Asking you…', 'Asked you'],
  // As other programs name the tools of a server, and files.
  [call('other', '{}', 'workspace_board_list'), 'Checking the board…', 'Checked the board'],
  [call('execute', '{}', 'workspace: notes_read'), 'Reading a note…', 'Read a note'],
  [call('execute', '{"command":"rm a"}', 'workspace: notes_read'), 'Running a command…', 'Ran a command'],
  [call('other', '{}', 'mcp__browser__browser_navigate'), 'Browser navigate…', 'Browser navigate'],
  [call('read', '{"filePath":"/p/a.txt"}', 'a.txt'), 'Reading a.txt…', 'Read a.txt'],
  [call('edit', '{"filePath":"/p/a.txt"}', 'a.txt'), 'Editing a.txt…', 'Edited a.txt'],
  [call('constructor'), 'Constructor…', 'Constructor'],
])('words the call %o', (tool, active, done) => {
  const label = stepLabel(tool)
  expect(label.active).toBe(active)
  // A row with undefined in third place checks the active tense only.
  if (done) expect(label.done).toBe(done)
})

test.each<[command: string, done: string, view?: View]>([
  ['cd app && cd "my site" && npm test', 'Ran tests'],
  ['cat .halvo/board.json', 'Checked the board'],
  ['cat .halvo/board.json src/app.ts', 'Read board.json'],
  ['echo x > .halvo/notes/a.md', 'Updated workspace data'],
  ['cat .halvo/notes/a.md 2>&1', 'Searched notes'],
  ['ls ~/Library/Application Support/Halvo/tasks', 'Read task status'],
  ['ls /data/mine/x', 'Read workspace data'],
  ['npx playwright test', 'Ran end-to-end tests'],
  ['npx tsc -p .', 'Checked types'],
  ['npm run build', 'Built the app'],
  ['yarn', 'Installed packages'],
  ['npx eslint .', 'Checked the code style'],
  ['git  stash list', 'Ran git stash'],
  ['git stash list', 'Looked over the work', 'simple'],
  ['git commit -m x', 'Saved a checkpoint', 'simple'],
  ['git commit -m x', 'Committed changes'],
  [`grep -rn "fixed limit" src`, 'Searched code for “fixed limit”'],
  ['rg -n capacity src | head', 'Searched code for “capacity”'],
  ['find . -name x', 'Looked through files'],
  ["sed -n '1,20p' src/app.ts", 'Read app.ts'],
  ['tail -n 5 "log.txt"', 'Read log.txt'],
  ['head -n 20 README.md', 'Read README.md'],
  ['./deploy.sh', 'Ran a command'],
  // Neither the words in quotes nor the names of files and branches say what a command does.
  ['git log --grep "make"', 'Read git history'],
  ['git log --grep=make -C app', 'Read git history'],
  ['git commit -m "fix: make header sticky"', 'Committed changes'],
  ['git commit -m "Explain .halvo/notes"', 'Committed changes'],
  ['git add -A && git commit -m "Fix typecheck in cart"', 'Staged changes'],
  [`git commit -q -F - <<'EOF'\nRun npm test > log\nEOF`, 'Committed changes'],
  ['git switch -c fix/eslint-warnings', 'Switched branches'],
  ['git branch -D old', 'Ran git branch'],
  ['cat .prettierrc', 'Read .prettierrc'],
  ['grep -A 3 foo a.ts', 'Searched code for “foo”'],
  [`grep -rn --include="*.ts" 'a\\.b' src 2>/dev/null`, 'Searched code for “a\\.b”'],
  // What writes isn't reading, and what does more isn't looking.
  [`cat > hello.txt <<'EOF'\nnpm test\nEOF`, 'Wrote hello.txt'],
  ['mkdir -p src && echo "a > b" >> src/a.txt', 'Wrote a.txt'],
  ['cat a.txt | tee b.txt', 'Wrote b.txt'],
  ['git diff > changes.patch', 'Wrote changes.patch'],
  ['git checkout -- a.txt', 'Ran git checkout'],
  ['find . -iname "*.log"', 'Looked through files'],
  ['find . -name "*.log" -delete', 'Ran a command'],
  ['sed -i s/a/b/ a.txt', 'Ran a command'],
  ['ls *.log | xargs rm', 'Ran a command'],
  ['cat a.txt && ./deploy.sh', 'Ran a command'],
  ['cat `./deploy.sh`', 'Ran a command'],
  ['grep foo <<< "a"\nrm -r b', 'Ran a command'],
  // Nor does what stands around a program change what it does.
  ['# Types first\nCI=1 timeout 60 npx -y tsc --noEmit 2>&1 | head -5', 'Checked types'],
  ['pnpm --filter shop run build > log.txt', 'Built the app'],
  ['git status && ./node_modules/.bin/vitest run "a b"', 'Ran tests'],
])('says of "%s" that it %s', (command, done, view) => {
  // The folder passed here is why ls /data/mine/x counts as workspace data. A row without a view
  // passes undefined, which takes the default, developer.
  expect(commandLabel(command, undefined, '/data/mine', view).done).toBe(done)
})

test('the outcome of tests and type checks stands beside their line', () => {
  // No number of passed tests follows “Tests” directly here, so the looser pattern finds the 314.
  expect(testResult('Tests  3 failed | 314 passed (317)')).toBe('3 failed, 314 passed')
  // The count after “Tests” must win over the 2 passed files, which come first in the text.
  expect(testResult('Test Files 2 passed\n Tests  317 passed')).toBe('317 passed')
  expect(testResult('nothing ran')).toBeUndefined()
  // Splitting at “error TS” gives three pieces, hence two errors.
  expect(commandLabel('tsc', 'a error TS1\nb error TS2').result).toBe('2 errors')
  // toEqual ignores properties that are undefined, so this holds whether the result is missing or
  // undefined.
  expect(commandLabel('tsc', 'fine')).toEqual({ active: 'Checking types…', done: 'Checked types' })
})

test('a path is in the project or in a card’s own folder', () => {
  // The empty and undefined roots must be skipped: an empty one would turn into “/” and take in
  // every absolute path. The last root has its slash already and must not get a second.
  const roots = ['/p/site', '', undefined, '/trees/']
  // /p/site2 shares its first letters with /p/site but isn't in it, and /p is the folder above.
  expect(
    ['/p/site', '/p/site/a.ts', '/trees/x', '/p/site2/a.ts', '/p'].map(path => inProject(path, roots)),
  ).toEqual([true, true, true, false, false])
})
