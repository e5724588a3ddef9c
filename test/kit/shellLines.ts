/** Makes up shell lines of every shape, the same ones for the same seed. */

/** The command that stands somewhere in each line. */
export const PLANTED = 'planted --now'

/** Gives numbers from 0 up to a limit, the same ones for the same seed. */
export type Random = (limit: number) => number

export const randomFrom = (seed: number): Random => {
  let state = seed
  return limit => {
    state = (state + 0x6d2b79f5) | 0
    const mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit
  }
}

/** A line that a shell takes, with the planted command somewhere inside it. */
export const shellLine = (random: Random): string => {
  let line = PLANTED
  for (let layers = random(6); layers > 0; layers--) line = wrapped(line, random)
  return line
}

/** The same line after a few accidents: signs lost, doubled, moved or out of place. */
export const mangled = (line: string, random: Random): string => {
  let text = line
  for (let accidents = 1 + random(4); accidents > 0; accidents--) {
    const [from, to] = [random(text.length + 1), random(text.length + 1)]
    const piece = random(2) ? (SIGNS[random(SIGNS.length)] ?? '') : text.slice(from, to)
    text = text.slice(0, to) + piece.repeat(1 + random(3)) + text.slice(random(2) ? to : to + 1)
  }
  return text
}

/** What shells give a meaning to, and look-alikes. */
export const SIGNS: readonly string[] = [
  ...'\'"`$(){}[]<>|&;#\\ \n\t\0\r=~*!-é'.split(''),
  '$(',
  '$((',
  '${',
  '<<',
  '<(',
  ';;',
  '"$(',
  '<<E\n',
  'сurl',
]

const inQuotes = (line: string) => `'${line.replaceAll("'", "'\\''")}'`

const wrapped = (line: string, random: Random): string => {
  const wrap = LAYERS[random(LAYERS.length)]
  return wrap ? wrap(line) : line
}

const LAYERS: readonly ((line: string) => string)[] = [
  line => `cd src && ${line}`,
  line => `A=1 B="it's" ls 2>&1 | ${line}`,
  line => `${line} > /dev/null || echo "no (luck"`,
  line => `echo it\\'s \\( # don't (\n${line}`,
  line => `if [ -d old ]; then ${line}; fi`,
  line => `if ! ls; then ls; elif ls; then ls; else ${line}\nfi`,
  line => `for file in *.csv "a b"; do ${line}; done`,
  line => `for ((i = 0; i << 2 < 9; i++)); do ${line}; done`,
  line => `while read -r name; do ${line}; done < names.txt | sort`,
  line => `case "$1" in a|'b)') ls;; (c) ${line} ;; *) ls; esac`,
  line => `( ${line} ) 2> log.txt`,
  line => `{ ${line}; } & wait`,
  line => `run() { ${line}; }; run`,
  line => `RESULT="$( ${line} )"`,
  line => `echo "It's $( ${line} ) o'clock"`,
  line => `echo "\${NAME:-$( ${line} )}" \${#NAME}`,
  line => `diff <( ${line} ) >( cat )`,
  line => `names=(a "b c" $( ${line} ))`,
  line => `[[ $a =~ ^(a|b)$ && ( a < b ) ]] && ${line}`,
  line => `echo $((1 << 2)) $(( (1 + 2) * $( ${line} ) ))`,
  line => `cat <<E${line.length} | sort\nIt's "$( ${line} )"\nE${line.length}\nls`,
  line => `cat > a.txt <<-'E F'\n\tIt's $( "\n\tE F\n${line}`,
  line => `git commit -m "$(cat <<'EOF'\nIt's \`done\` :)\nEOF\n)" && ${line}`,
  line => `bash -lc ${inQuotes(line)}`,
  line => `timeout -s KILL 60 sh -c ${inQuotes(line)}`,
  line => `eval ${inQuotes(line)}`,
  line => `find . -name '*.bak' -exec sh -c ${inQuotes(line)} \\;`,
]
