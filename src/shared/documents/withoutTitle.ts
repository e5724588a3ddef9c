import { bareWords } from '../basics/words'

/** A text without a first heading that only repeats its title, for readers who see the title above it. */
export const withoutTitle = (body: string, title: string): string => {
  const [line, heading = ''] = /^\s*#[ \t]+(.*?)[ \t]*(?:\r?\n|$)\s*/.exec(body) ?? []
  const plain = bareWords(heading)
  return line && plain && bareWords(title).startsWith(plain) ? body.slice(line.length) : body
}
