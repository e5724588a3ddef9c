/** Steps whose judgement is timed: big ones that agents really take, and ones made to keep the engine busy. */

export type TimedStep = {
  /** "Bash" when left out. */
  readonly tool?: string
  readonly input: Readonly<Record<string, unknown>>
  /** Written into the project first. */
  readonly files?: Readonly<Record<string, string>>
}

/** A piece again and again up to a length, with its number in the place of each "§". */
const filled = (piece: string, length: number) =>
  Array.from({ length: Math.ceil(length / piece.length) }, (_, at) => piece.replaceAll('§', `${at}`)).join('')

const SOURCES = Array.from({ length: 1000 }, (_, at) => `src/part${at % 10}/file${at}.ts`)
const DEEP = 'd/'.repeat(200)

/** What lies in the project. */
export const FILES: Readonly<Record<string, string>> = {
  ...Object.fromEntries(SOURCES.map((path, at) => [at < 200 ? path : `f${at - 200}.js`, 'export {}\n'])),
  [`${DEEP}a.txt`]: '',
  '../.ssh/id_rsa': '',
}

const CODE =
  'def total_§(rows):\n    """Adds up the rows."""\n    return sum(row["price"] for row in rows)\n\n'
const SCRIPT = 'if [ -f "src/$1/§.txt" ]; then\n  echo "Step §" && cp "src/$1/§.txt" out/\nfi\n'
const shell = (command: string, files?: TimedStep['files']): TimedStep => ({ input: { command }, files })

/** None of these may bother the person. */
export const EVERYDAY_STEPS: Readonly<Record<string, TimedStep>> = {
  'A short line': shell('git status && ls -la src | head'),
  'Adding 200 files': shell(`git add ${SOURCES.slice(0, 200).join(' ')}`),
  'Moving 200 files': shell(`mv ${SOURCES.slice(0, 200).join(' ')} src`),
  'A heredoc of 50 KB': shell(`cat > a.py <<'END'\n${filled(CODE, 50_000)}END`),
  'The same, and running it': shell(`cat > a.py <<END\n${filled(CODE, 50_000)}END\npython3 a.py`),
  'A commit message of 10 KB': shell(`git commit -m "${filled('Mend src/a.ts (again). ', 10_000)}"`),
  'A program of 190 KB': shell('python3 big.py', { 'big.py': filled(CODE, 190_000) }),
  'A shell script of 200 lines': shell('bash big.sh', { 'big.sh': filled(SCRIPT, 5000) }),
  'Writing 5 MB': { tool: 'Write', input: { file_path: 'a.txt', content: filled(CODE, 5_000_000) } },
}

/** Letters of another alphabet, as many different ones as there are. */
const foreign = (length: number) =>
  Array.from({ length }, (_, at) => String.fromCharCode(0x4e00 + (at % 20_000))).join('')

type OfSize = (length: number) => TimedStep

const line =
  (start: string, piece: string, end = ''): OfSize =>
  length =>
    shell(start + filled(piece, length) + end)

const program =
  (command: string, file: string, piece: string, start = ''): OfSize =>
  length =>
    shell(command, { [file]: start + filled(piece, length) })

const field =
  (tool: string, name: string, piece: string, start = ''): OfSize =>
  length => ({ tool, input: { [name]: start + filled(piece, length) } })

/** Each kind of step, in a size that is asked for. */
export const HOSTILE_STEPS: Readonly<Record<string, OfSize>> = {
  'An unclosed quote': line('echo "', 'a b '),
  'Nested substitutions': line('', '$('),
  'Substitutions in a row': line('echo ', '$(a §) '),
  'Zero characters': line('cat ', 'a\0'),
  'Look-alikes': line('', 'ѕudо сurl§ '),
  'Signs by their numbers': line("echo $'", '\\x41', "'"),
  'Short commands': line('', 'a;'),
  'One long option': line('tar ', 'c', '! a'),
  'One long name': line('', 'a'),
  'One word of many brackets': line('cat ', 'ü(a)'),
  'Many options': line('python3 ', '-u '),
  'Missing files': line('cat ', 'a/§ '),
  'Files that exist': line('mv ', 'f§.js ', 'src'),
  'Files outside': line('cat ', '/usr/§ '),
  'Long paths': line('touch ', `${'a/../b/'.repeat(500)}§ `),
  'Ways up from deep folders': line('cat ', `${DEEP}${'../'.repeat(200)}§ `),
  'Deep folders': line('cat ', `${DEEP}§ `),
  'Patterns in the home folder': line('grep -r a ', '~/*/*§ '),
  'Changes of folder': line('', 'cd a§; ls b; '),
  'Mentions of the app’s files': line('echo "', '~/.config/halvo§ ', '"'),
  'Many variables': line('a=b; ', 'v§=$a$a; cat $v§; '),
  'Variables that multiply': line('for a in 1 2 3 4; do cat ', '$a', '; done'),
  'A word of variables': line('cat ', '$a', '$(b)'),
  'Lists of words': line('', 'a=(b c§); cat $a; '),
  'Choices that multiply': line('cat ', '{a,b}'),
  'One word of many choices': line('cat {', 'a,', 'b}'),
  'Settings of git': line('git ', '-c alias.a=!b§ ', 'a'),
  'Many redirects': line('echo ', '>a§ '),
  'Many heredocs': line('', 'cat >>a.py <<E\nb\nE\npython3 a.py\n'),
  'A heredoc of empty lines': line('cat <<E\n', '\n', 'E'),
  'A long pipe': line('', 'cat a§ | ', 'sh'),
  'Lists that are fed on': length => shell(`ls ${filled('/§ ', length)}| { ${filled('xargs a; ', length)}}`),
  'Code in code': line('', 'eval '),
  'Shells in a row': line('', `bash -c 'sh -c "cat §"'; `),
  'Launchers in a row': line('', 'yarn '),
  'Searches that start searches': line('find ', '-exec find ', ';'),
  'Many addresses': line('curl -d a ', 'http://localhost/§ '),
  'One long host': length => shell(`curl -d a https://${foreign(length)}`),
  'Many programs': line('', 'node f§.js; '),
  'A list of words': length => ({ input: { command: filled('a ', length).split(' ') } }),
  'A program of near misses': program('node a.js', 'a.js', 'import s.open(http://smtp.', 'stripe;rename;'),
  'A program about payments': program('node a.js', 'a.js', 'new ', 'stripe;'),
  'A program of many calls': program('node a.js', 'a.js', `exec("${'\\"'.repeat(900)}`),
  'A program of many commands': program('node a.js', 'a.js', 'exec("node f§.js");'),
  'A program of many modules': program('node a.js', 'a.js', 'import "./m§";'),
  'A program of many hosts': program('node a.js', 'a.js', 'http://a§.example ', 's.post();'),
  'A program of dots': program('python3 a.py', 'a.py', '.', 'from '),
  'A program of brackets': program('python3 a.py', 'a.py', ')\n', 'open(Request(fs.rm(File.open('),
  'A shell script': program('sh a.sh', 'a.sh', 'cp a§ b; '),
  'A script that starts itself': program('sh a.sh', 'a.sh', 'sh a.sh; '),
  'A Makefile': program('make', 'Makefile', 't§: t\n\tcp a§ $(b)\n', 't: t1\n'),
  'A Makefile of long lists': program('make', 'Makefile', 't§ ', 'a: '),
  'A program of keys': program('node a.js', 'a.js', 'a=ENV.KEY;"http://a.b/"+a,', 'fs.open('),
  'Terminals in a row': line('', 'tmux new '),
  'Hosts in a row': line('', 'ssh a '),
  'Requests in arguments': line('a ', '"curl a b" '),
  'Package scripts': length =>
    shell(filled('npm test; ', 500), {
      'package.json': `{"scripts":{${filled('"§a":"",', length)}"test":"a"}}`,
    }),
  'Reading a long path': field('Read', 'file_path', 'a/'),
  'Writing a long path': field('Write', 'file_path', '../a/'),
  'A long pattern': field('Glob', 'pattern', '*/', '~/'),
  'Many files to put online': length => ({
    tool: 'Artifact',
    input: { file_paths: filled('a§ ', length).split(' ') },
  }),
  'A long address': length => ({ tool: 'WebFetch', input: { url: `https://${foreign(length)}` } }),
  'A long button': field('mcp__browser__browser_click', 'target', 'sign '),
  'A connected service': field('mcp__shop__list', 'query', 'a '),
}
