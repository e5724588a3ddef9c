/*
 * Prints how long `tooHard` and `parseMarkdown` take for ordinary paragraphs and for many short
 * fragments repeated to a given size. It expects nothing of the numbers, so they have to be read
 * in the console.
 */
import { test } from 'vitest'
import { parseMarkdown } from '/work/main/src/window/markdown/parse'
import { tooHard } from '/work/main/src/window/markdown/tooHard'
test('x', () => {
  const para = 'The booking page counted against a **fixed limit** of 20 instead of the room\'s own `capacity`. See [the docs](https://x.y/z) and src/app.ts.\n\n- one thing\n- another *thing*\n\n```ts\nconst a = 1\n```\n\n'
  // Columns are name, length, verdict, milliseconds for each of the two calls, and an error cut to
  // 80 characters.
  const time = (n: string, t: string) => { let s = performance.now(); const h = tooHard(t); const a = performance.now() - s; s = performance.now(); let e = ''; try { parseMarkdown(t) } catch (x) { e = String(x).slice(0, 80) } const b = performance.now()-s; console.log(n.padEnd(20), String(t.length).padEnd(8), h ? 'HARD' : '    ', a.toFixed(1), b.toFixed(0), e) }
  // Three different lengths, because a text parsed before would come straight from the `recent`
  // map.
  time('warm', para.repeat(20)); time('warm', para.repeat(21)); time('warm', para.repeat(22))
  time('10KB', para.repeat(45)); time('100KB', para.repeat(450)); time('code 190', '```\n' + 'const value = compute(1, 2)\n'.repeat(6800)+ '```')
  // At 190,000 characters `isQuick` refuses by length, so the second time is then no parsing time.
  for (const size of [5_000, 190_000]) for (const u of ['>', '> ', '- ', '*a_ ', '*a ', '*a** ', '**a *', '[', '[a](', '![', '[a]', '](', '<', '<a ', 'a <!-- ', 'a@', 'a.', 'www.', 'https://a.b/(', '~a~~ ', '&#', 'a|', 'a|b\n', '\\', '[a]: x\n', '> a\nb\n', ' - a\n', 'a  \n', '[^a]', '`a', '``a`', '| a | b |\n|-|-|\n', '#\n', '> ```\n', '1. ', '\t', ' ', '\n', '*_', '_*', '***a', '<a\n', '[a\n', '"', ':', '- a\n\n  - b\n', '> '.repeat(28) + 'a\n', '  '.repeat(40) + '- a\n', '***a**b*'] )
    time(JSON.stringify(u).slice(0, 18), u.repeat(size / u.length))
}, 600000)
