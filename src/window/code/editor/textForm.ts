/**
 * What the editor doesn't keep of a text: the mark that some files begin with, and how each line ends. It works on
 * plain lines, and a save gives them their form back.
 */

const MARK = '\uFEFF'

/** A file's text as it is edited. */
export const opened = (content: string): string => content.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')

/** An edited text in the form of the file that it came from. Lines that weren't touched keep their own ends. */
export const written = (text: string, original: string): string => {
  const mark = original.startsWith(MARK) ? MARK : ''
  const before = linesOf(original.slice(mark.length))
  const ends = new Set(before.map(([, end]) => end).filter(Boolean))
  if (!ends.size || (ends.size === 1 && ends.has('\n'))) return mark + text
  if (ends.size === 1) return mark + text.replaceAll('\n', [...ends].join(''))
  return mark + withOwnEnds(text, before)
}

type Line = readonly [text: string, end: string]

const linesOf = (text: string): readonly Line[] =>
  Array.from(
    text.matchAll(/([^\r\n]*)(\r\n?|\n|$)/g),
    ([, line = '', end = '']) => [line, end] as const,
  ).slice(0, /[\r\n]$/.test(text) || !text ? undefined : -1)

/** Where a file mixes them: the lines above and below the edit as they were, and the edit like the first line. */
const withOwnEnds = (text: string, before: readonly Line[]): string => {
  const lines = text.split('\n')
  const most = Math.min(lines.length, before.length)
  let above = 0
  while (above < most && lines[above] === before[above]?.[0]) above += 1
  let below = 0
  while (below < most - above && lines.at(-1 - below) === before.at(-1 - below)?.[0]) below += 1
  const usual = before[0]?.[1] ?? '\n'
  return lines
    .map((line, at) => {
      if (at === lines.length - 1) return line
      const own =
        at < above
          ? before[at]
          : at >= lines.length - below
            ? before[at - lines.length + before.length]
            : undefined
      return line + (own?.[1] || usual)
    })
    .join('')
}
