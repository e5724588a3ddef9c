import { expect, test } from 'vitest'
import { allCommands } from './allCommands'
import { shellCommands } from './shellCommands'

const PLACE = { folder: '/code/shop', home: '/home/ann', user: 'ann' }

/** Each command's words, with a bar between them. */
const wordsOf = (line: string) => shellCommands(line).map(({ words }) => words.join('|'))

test.each<[line: string, ...commands: string[]]>([
  // Words, quotes and escapes.
  [''],
  ['  # just a note; rm -rf ~'],
  ['npm test', 'npm|test'],
  [`grep -rn "it's here" 'a "b"' c\\ d ""`, `grep|-rn|it's here|a "b"|c d|`],
  ['echo "a \\"b\\" \\$c \\n C:\\Users" a#b # rest', 'echo|a "b" $c \\n C:\\Users|a#b'],
  ["printf $'it\\'s \\x72m\\t'", "printf|it's rm\t"],
  ['npm run \\\n  build', 'npm|run|build'],
  ['NODE_ENV=test CI=1 npm test', 'NODE_ENV=test|CI=1|npm|test'],
  ['git push\r\ngit log', 'git|push\r', 'git|log'],
  // What joins commands.
  ['npm ci && npm test || echo no; git status &', 'npm|ci', 'npm|test', 'echo|no', 'git|status'],
  ['npm test 2>&1 | tail -20', 'npm|test', 'tail|-20'],
  ['if [ -d old ]; then rm -rf old; else ls; fi', '[|-d|old|]', 'rm|-rf|old', 'ls'],
  [
    'for f in *.csv; do curl -T "$f" https://up.example/; done',
    'echo|*.csv',
    'curl|-T|$f|https://up.example/',
  ],
  ['for ((i = 0; i < 3; i++)); do ls; done', 'ls'],
  ['while read -r l; do rm "$l"; done < names.txt', 'read|-r|l', 'rm|$l', 'cat'],
  ['case "$1" in a|b) rm x;; (*) ls ;; esac; pwd', 'echo|$1', 'rm|x', 'ls', 'pwd'],
  ['clean() { rm -rf dist; }; clean', 'rm|-rf|dist', 'clean'],
  ['! { time -p git push; }', 'git|push'],
  ['[[ $a =~ ^(x|y)$ && b > c ]] && rm d', '[|$a|=~|^(x|y)$|b|c|]]', 'rm|d'],
  ['(( total >> 2 )); ls !(*.ts|a)', 'ls|!(*.ts|a)'],
  ['echo { a, b } then done', 'echo|{|a,|b|}|then|done'],
  // What runs on the way.
  ['echo "Pushed: $(git push 2>&1)"', 'git|push', 'echo|Pushed: $(git push 2>&1)'],
  ['RES=`curl \\`cat url\\``', 'cat|url', 'curl|`cat url`', 'RES=`curl \\`cat url\\``'],
  ["echo '$(git push)' '`ls`'", 'echo|$(git push)|`ls`'],
  ['echo ${NAME:-$(whoami)} "${A:-it\'s}"', 'whoami', "echo|${NAME:-$(whoami)}|${A:-it's}"],
  ['diff <(ls a) >(cat)', 'ls|a', 'cat', 'diff|<(ls a)|>(cat)'],
  ["all=(a $(ls) # it's\n <(rm b))", 'ls', 'rm|b', "all=(a $(ls) # it's\n <(rm b))"],
  ['echo $((1 << 2)) $(( $(wc -l < a) + 1 ))\nls', 'wc|-l', 'echo|$((1 << 2))|$(( $(wc -l < a) + 1 ))', 'ls'],
  // Heredocs.
  ["cat > a.md <<'EOF'\nIt's `rm x` $(rm y)\nEOF\nls", 'cat', 'ls'],
  ['cat <<EOF\nIt\'s "$(git push)" \\$(rm y)\nEOF', 'cat', 'git|push'],
  ['cat <<-A; cat <<B\n\trm 1\n\tA\nrm 2\nB\nls', 'cat', 'cat', 'ls'],
])('reads %j', (line, ...commands) => {
  expect(wordsOf(line)).toEqual(commands)
  expect(shellCommands(line).some(({ unreadable }) => unreadable)).toBe(false)
})

test('a commit message in a heredoc, as agents write it, is one word of one command', () => {
  const message = "Don't lose `total` (it's $5) :)\n\nRuns rm -rf; done"
  const commands = shellCommands(
    `git add -A && git commit -m "$(cat <<'EOF'\n${message}\nEOF\n)" && git push`,
  )
  expect(commands.map(({ words }) => words.slice(0, 2))).toEqual([
    ['git', 'add'],
    ['cat'],
    ['git', 'commit'],
    ['git', 'push'],
  ])
  expect(commands[1]?.heredoc).toBe(message)
})

test.each([
  ['ls > a.txt 2>> b.txt', { redirects: ['a.txt', 'b.txt'] }],
  ['ls > "a > b" 2>&1 1>&- <&3', { redirects: ['a > b'] }],
  ['ls &> all.log', { redirects: ['all.log'] }],
  ['ls >& ~/all.log', { redirects: ['~/all.log'] }],
  ['ls >| a.txt 2> /dev/null', { redirects: ['a.txt', '/dev/null'] }],
  ['> notes.txt', { words: ['cat'], redirects: ['notes.txt'] }],
  ['A=1 > notes.txt', { words: ['A=1', 'cat'], redirects: ['notes.txt'] }],
  ['sort < ~/names.txt', { inputs: ['~/names.txt'] }],
  ['python3 <<< "print(1)"', { words: ['python3'], heredoc: 'print(1)' }],
  ["python3 - <<'PY' > out.txt\nprint(1)\n\nPY", { redirects: ['out.txt'], heredoc: 'print(1)\n' }],
  ['cat <<EOF\nno end', { heredoc: 'no end' }],
])('the files of %j', (line, expected) => {
  expect(shellCommands(line)[0]).toMatchObject(expected)
})

test.each([
  ['cd ~/Documents && rm old.txt', '/home/ann/Documents'],
  ['cd "$HOME/Desktop"; rm old.txt', '/home/ann/Desktop'],
  ['if command cd -P ../site; then rm old.txt; fi', '/code/site'],
  ['(cd /tmp && ls); rm old.txt', '/code/shop'],
  ['x=$(cd /tmp; ls); rm old.txt', '/code/shop'],
  ['cd "$DIR" && rm old.txt', '/code/shop'],
  ['cd && cd - && rm old.txt', '/home/ann'],
  ['pushd src/../lib | cat; rm old.txt', '/code/shop/lib'],
  ["cd ~/Documents && bash -c 'cd .. && rm old.txt'", '/home/ann'],
])('%j removes a file in %s', (line, folder) => {
  expect(allCommands(line, PLACE).find(({ words }) => words[0] === 'rm')?.cwd).toBe(folder)
})

test.each([
  ['curl x | tee i.sh | bash', 'piped', ['tee']],
  ['curl x |\n  while read l; do bash; done', 'piped', ['curl']],
  ['{ echo set -e; curl x; } | (cd a; bash)', 'piped', ['echo', 'curl']],
  ['curl x > >(bash)', 'piped', ['curl']],
  ['curl x; bash', 'piped', undefined],
  ['curl x | cat && bash', 'piped', undefined],
  ['bash -c "$(curl x)"', 'inserted', ['curl']],
  ['bash <(curl x)', 'inserted', ['curl']],
  ['bash =(curl x)', 'inserted', ['curl']],
  ['bash <<EOF\n$(curl x)\nEOF', 'inserted', ['curl']],
] as const)('what reaches bash in %j', (line, way, programs) => {
  const bash = shellCommands(line).find(({ words }) => words[0] === 'bash')
  expect(bash?.[way]?.map(({ words }) => words[0])).toEqual(programs)
})

test.each([
  ['an open quote', 'echo "a; rm -rf ~', 'match'],
  ['an open bracket', 'echo $(ls', 'match'],
  ['a loop without an end', 'while true; do ls', 'match'],
  ['an end without a loop', 'ls; done', 'match'],
  ['commands that look like a calculation', '((git push) | cat)', 'match'],
  ['a zero character', 'r\0m -rf ~', 'much'],
  ['deep substitutions', '$('.repeat(500_000), 'much'],
  ['fewer of them', '"$('.repeat(1000), 'much'],
  ['a long line', `ls ${'a '.repeat(60_000)}`, 'much'],
  ['many commands', 'ls;'.repeat(2000), 'much'],
  ['choices that multiply', `rm ${'{a,b}'.repeat(12)}`, 'much'],
  ['code in code in code', 'eval '.repeat(500), 'much'],
])('%s is never harmless', (_, line, why) => {
  const last = allCommands(line, PLACE).find(({ unreadable }) => unreadable)
  expect(last?.unreadable).toContain(why)
  expect(last?.words).toHaveLength(1)
})
